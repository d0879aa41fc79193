import { refusedWatch, type View } from './start'

export const watchTimeline: View<'timeline'> = () => {
  throw refusedWatch('timeline', ' без источника')
}
