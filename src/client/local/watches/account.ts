import { refusedWatch, type View } from './start'

export const watchProfile: View<'profile'> = () => {
  throw refusedWatch('profile', ' без источника')
}

export const watchKnocks: View<'knocks'> = () => {
  throw refusedWatch('knocks', ' без источника')
}

export const watchSpace: View<'space'> = () => {
  throw refusedWatch('space', ' без источника')
}

export const watchBlocked: View<'blocked'> = () => {
  throw refusedWatch('blocked', ' без источника')
}

export const watchSending: View<'sending'> = () => {
  throw refusedWatch('sending', ' без источника')
}
