import { refusedWatch, type View } from './start'

export const watchMembers: View<'members'> = () => {
  throw refusedWatch('members', ' без источника')
}

export const watchPresence: View<'presence'> = () => {
  throw refusedWatch('presence', ' без источника')
}

export const watchPeriods: View<'periods'> = () => {
  throw refusedWatch('periods', ' без источника')
}
