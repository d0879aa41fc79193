import { computed, shallowRef } from 'vue'

export interface DraggedMessages {
  chatId: string
  ids: readonly string[]
}

type Transfer = Pick<DataTransfer, 'types' | 'setData' | 'effectAllowed'> | null

const MESSAGE_DRAG_TYPE = 'application/x-kiv-messages'

const current = shallowRef<DraggedMessages>()

const isMessageDrag = (transfer: Transfer): boolean =>
  Boolean(transfer?.types.includes(MESSAGE_DRAG_TYPE))

/**
 * The drag of selected messages towards another chat. Drop targets read the messages from memory
 * and never from the drag data, which any other page could have written.
 */
export const messageDrag = {
  current: computed(() => current.value),
  begin(transfer: Transfer, { chatId, ids }: DraggedMessages): void {
    current.value = { chatId, ids: [...ids] }
    if (!transfer) return
    transfer.setData(MESSAGE_DRAG_TYPE, JSON.stringify(current.value))
    transfer.effectAllowed = 'copy'
  },
  end: (): void => (current.value = undefined),
  isMessageDrag,
  canDropOn(transfer: Transfer, chatId: string | undefined): boolean {
    const drag = current.value
    return Boolean(chatId && isMessageDrag(transfer) && drag?.ids.length && drag.chatId !== chatId)
  },
}
