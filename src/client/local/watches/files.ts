import { refusedWatch, type View } from './start'

export const watchFiles: View<'files'> = () => {
  throw refusedWatch('files', ' без источника')
}
