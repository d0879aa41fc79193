import { computed, shallowRef } from 'vue'
import { onStoredElsewhere, readLocalStorage, writeLocalStorage } from '@/platform/local-storage'

const VOLUME_KEY = 'kiv.mediaVolume'
const BOOST_KEY = 'kiv.mediaVolumeBoost'

/** The top of the range without the boost. */
export const MEDIA_VOLUME_MAX = 2
const BOOSTED_VOLUME_MAX = 4

/** Whether the user has allowed volumes above 200 %. Kept on this device, like the volume. */
export const mediaVolumeBoost = shallowRef(storedBoost())

export const maxMediaVolume = computed(() =>
  mediaVolumeBoost.value ? BOOSTED_VOLUME_MAX : MEDIA_VOLUME_MAX,
)

/** The volume of everything that the user plays; 1 is 100 %. Set it with `setMediaVolume`. */
export const mediaVolume = shallowRef(storedVolume())

onStoredElsewhere(BOOST_KEY, () => (mediaVolumeBoost.value = storedBoost()))
onStoredElsewhere(VOLUME_KEY, () => (mediaVolume.value = storedVolume()))

export function clampMediaVolume(value: number): number {
  return Number.isFinite(value) ? Math.min(Math.max(value, 0), maxMediaVolume.value) : 1
}

export function setMediaVolume(value: number): void {
  mediaVolume.value = clampMediaVolume(value)
  writeLocalStorage(VOLUME_KEY, String(mediaVolume.value))
}

export function setMediaVolumeBoost(isOn: boolean): void {
  mediaVolumeBoost.value = isOn
  writeLocalStorage(BOOST_KEY, isOn ? '1' : undefined)
  setMediaVolume(mediaVolume.value)
}

function storedBoost(): boolean {
  return readLocalStorage(BOOST_KEY) === '1'
}

function storedVolume(): number {
  return clampMediaVolume(Number(readLocalStorage(VOLUME_KEY) ?? 1))
}
