import { readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import { type IncomingId, isIncomingId, isOutgoingId, type OutgoingId } from './catalog-choice'

const STORAGE_KEY = 'kiv.ringtone'

/** Returns the melodies that were chosen when the choice still belonged to the device, only once. */
export function takeDeviceRingtoneChoice(): { incoming?: IncomingId; outgoing?: OutgoingId } {
  const { incoming, outgoing }: Record<string, unknown> = Object(readLocalStorageJson(STORAGE_KEY))
  writeLocalStorage(STORAGE_KEY, undefined)
  return {
    ...(isIncomingId(incoming) && { incoming }),
    ...(isOutgoingId(outgoing) && { outgoing }),
  }
}
