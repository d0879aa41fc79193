import { shallowRef } from 'vue'
import { loadAfterOutage } from '@/shell/lazy-component'
import type StickerComponent from '../../stickers/StickerMessage.vue'
import type Slots from './FileSlots.vue'

/**
 * The component for a message's files, once `loadFileSlots` has loaded it. An async component would
 * leave its first row empty for a moment even then.
 */
export const FileSlots = shallowRef<typeof Slots>()
/** The component for a message's sticker, loaded at the same time. */
export const StickerMessage = shallowRef<typeof StickerComponent>()

export async function loadFileSlots(): Promise<void> {
  const [slots, sticker] = await Promise.all([
    loadAfterOutage(() => import('./FileSlots.vue')),
    loadAfterOutage(() => import('../../stickers/StickerMessage.vue')),
  ])
  StickerMessage.value ??= sticker.default
  FileSlots.value ??= slots.default
}
