import { refusedWatch, type View } from './start'

export const watchReactions: View<'reactions'> = () => {
  throw refusedWatch('reactions', ' без источника')
}

export const watchReceipts: View<'receipts'> = () => {
  throw refusedWatch('receipts', ' без источника')
}
