import { shallowRef } from 'vue'
import type Slots from './FileSlots.vue'

/**
 * The component for a message's files, once `loadFileSlots` has loaded it. An async component would
 * leave its first row empty for a moment even then.
 */
export const FileSlots = shallowRef<typeof Slots>()

export async function loadFileSlots(): Promise<void> {
  FileSlots.value ??= (await import('./FileSlots.vue')).default
}
