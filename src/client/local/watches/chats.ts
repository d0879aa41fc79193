import { refusedWatch, type View } from './start'

export const watchChats: View<'chats'> = () => {
  throw refusedWatch('chats', ' без источника')
}
