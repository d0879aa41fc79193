/*
 * Turns the account's sticker hits into stickers that the picker can draw, in the order of their
 * ranking. A failure gives an empty list instead of an error.
 */
import { getPersonalState } from '@/collections/personal/personal-state'
import type { StickerDefinition } from '@/protocol/events/sticker-packs'
import { topHits } from '@/stickers/scores/scores'
import type { InstalledPack } from '@/stickers/service/sticker-pack-service'

export interface PickerSticker {
  pack: string
  sticker: StickerDefinition
}

/** Returns the stickers that the account uses most, as far as their packs are installed. */
export function recentStickers(packs: readonly InstalledPack[]): PickerSticker[] {
  try {
    const ranked = topHits(getPersonalState()?.stickerHits() ?? [], Date.now())
    const byId = new Map(packs.map((pack) => [pack.packChatId, pack]))
    // A hit whose pack is not installed, or whose file is no longer in the pack, drops out without
    // disturbing the order.
    return ranked.flatMap(({ pack, file }) => {
      const sticker = byId.get(pack)?.stickers.find(({ fileId }) => fileId === file)
      return sticker ? { pack, sticker } : []
    })
  } catch (error) {
    console.warn('[StickerPicker] недавние не собраны:', error)
    return []
  }
}
