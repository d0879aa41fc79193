import { computed, shallowRef, watch } from 'vue'
import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'

const VOLUME_KEY = 'kiv.mediaVolume'
const BOOST_KEY = 'kiv.mediaVolumeBoost'

/** The top of the range without the boost. */
export const MEDIA_VOLUME_MAX = 2
const BOOSTED_VOLUME_MAX = 4

/** Whether the user has allowed volumes above 200 %. Kept on this device, like the volume. */
export const mediaVolumeBoost = shallowRef(readLocalStorage(BOOST_KEY) === '1')

export const maxMediaVolume = computed(() =>
  mediaVolumeBoost.value ? BOOSTED_VOLUME_MAX : MEDIA_VOLUME_MAX,
)

/** The volume of everything that the user plays; 1 is 100 %. Set it with `setMediaVolume`. */
export const mediaVolume = shallowRef(clampMediaVolume(Number(readLocalStorage(VOLUME_KEY) ?? 1)))

watch(mediaVolume, (volume) => writeLocalStorage(VOLUME_KEY, String(volume)), { flush: 'sync' })

export function clampMediaVolume(value: number): number {
  return Number.isFinite(value) ? Math.min(Math.max(value, 0), maxMediaVolume.value) : 1
}

export function setMediaVolume(value: number): void {
  mediaVolume.value = clampMediaVolume(value)
}

export function setMediaVolumeBoost(isOn: boolean): void {
  mediaVolumeBoost.value = isOn
  writeLocalStorage(BOOST_KEY, isOn ? '1' : undefined)
  setMediaVolume(mediaVolume.value)
}
