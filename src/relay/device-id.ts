import { secureId } from '@/protocol/encoding'

const DEVICE_ID = 'kiv.deviceId'

let current: string | undefined

/** Returns the id that distinguishes this device from the user's other devices. */
export function getDeviceId(): string {
  return (current ??= storedId()) ?? adoptDeviceId(secureId('device'))
}

/** Switches to a device id that was used before, if one is given. Returns the id now in effect. */
export function adoptDeviceId(id?: string): string {
  if (!id || id === current) return getDeviceId()
  current = id
  try {
    localStorage.setItem(DEVICE_ID, id)
  } catch {
    // localStorage may be blocked, in which case the id lasts only until the page is closed.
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
