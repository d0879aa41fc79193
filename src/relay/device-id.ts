import { secureId } from '@/protocol/encoding'

const DEVICE_ID = 'kiv.deviceId'

let current: string | undefined

/** Tells this device from the others of the same person. */
export function getDeviceId(): string {
  return (current ??= storedId()) ?? adoptDeviceId(secureId('device'))
}

/** Takes over an id that this device had before, and gives the one that holds now. */
export function adoptDeviceId(id?: string): string {
  if (!id || id === current) return getDeviceId()
  current = id
  try {
    localStorage.setItem(DEVICE_ID, id)
  } catch {
    // Storage may be refused: then the id lasts as long as the page.
  }
  return id
}

function storedId(): string | undefined {
  try {
    return localStorage.getItem(DEVICE_ID) || undefined
  } catch {
    return undefined
  }
}
