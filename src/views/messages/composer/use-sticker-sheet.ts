import { type Ref, shallowReactive, watch } from 'vue'
import { closeOnNavigation } from '@/shell/navigation/overlays'
import { screenState } from '@/stores/screen-state'
import { packViewRequested } from '../../stickers/pack-view'

export interface StickerSheetOptions {
  chat: Readonly<Ref<string>>
  /** Somebody who may not write in the chat can still look at a pack. */
  mayWrite: () => boolean
  stopIfHeld: () => boolean
  onSelect: (packChatId: string, stickerId: string) => void
}

/** Holds the state of the composer's sticker picker, and tells the chat that the user is choosing. */
export function useStickerSheet({ chat, mayWrite, stopIfHeld, onSelect }: StickerSheetOptions) {
  const { activityService } = screenState()
  const sheet = shallowReactive({
    isOpen: false,
    wasOpened: false,
    open: () => void Object.assign(sheet, { isOpen: true, wasOpened: true }),
    close: () => void (sheet.isOpen = false),

    select(packChatId: string, stickerId: string, fileId: string): void {
      // A double press must not send the sticker twice.
      if (!sheet.isOpen) return
      sheet.close()
      if (!mayWrite() || stopIfHeld()) return
      onSelect(packChatId, stickerId)
      import('@/stickers/scores/hit-writer').then(
        ({ stickerHitWriter }) => stickerHitWriter().note(packChatId, fileId),
        (error: unknown) => console.warn('[MessageInput] вес наклейки не учтён:', error),
      )
    },
  })

  watch(packViewRequested, (packChatId) => packChatId && sheet.open())
  watch([() => sheet.isOpen, chat], ([isOpen, chatId], _, onCleanup) => {
    if (isOpen && chatId && mayWrite()) onCleanup(activityService.sustain(chatId, 'sticker'))
  })
  closeOnNavigation(() => sheet.isOpen, sheet.close)
  return sheet
}
