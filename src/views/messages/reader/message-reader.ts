import { shallowReactive, shallowReadonly } from 'vue'
import type { MessageFormat } from '@/protocol/types'

export interface ReaderMessage {
  /** The row on screen that shows the text. The reader closes when it is deleted. */
  row: { chatId: string; id: string }
  /** Without an id, the reading spot is not remembered. */
  id?: string | undefined
  content: string
  senderName: string
  /** A forwarded message may lack its original time. */
  createdAt: Date | undefined
  format?: MessageFormat | undefined
}

const state = shallowReactive<{ open: boolean; message?: ReaderMessage }>({ open: false })

/** Opens and closes the page's one `LongMessageReaderModal`. */
export const messageReader = {
  state: shallowReadonly(state),
  open: (message: ReaderMessage): void => void Object.assign(state, { message, open: true }),
  close: (): void => void (state.open = false),
}
