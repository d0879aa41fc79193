import { refusedWatch, type View } from './start'

export const watchCall: View<'call'> = () => {
  throw refusedWatch('call', ' без источника')
}
