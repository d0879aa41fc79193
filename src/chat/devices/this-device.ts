/*
 * Builds the record by which the account's other devices recognize this one, from the local user's
 * device ID, the platform and the push binding. Without a device ID it stops before the platform
 * or the binding is looked up.
 */
import type { DeviceRecord } from '@/collections/personal/shared-devices'
import { nativePlatform } from '@/platform/native/native-platform'
import type { ChatDatabase } from '@/storage/database'
import { firstLocalUser } from '@/storage/user/local-user'
import { getPushBinding } from '../start/push-binding'

/** Describes this device for the account's other ones. Returns null before it has a user. */
export async function describeThisDevice(db: ChatDatabase): Promise<DeviceRecord | null> {
  const id = (await firstLocalUser(db))?.deviceId
  return id ? { id, ...deviceKind(), push: await getPushBinding({ db }) } : null
}

/**
 * The checks run in order and the first match wins. The web is the fallback, so a platform that
 * none of them recognizes is also listed as a browser.
 */
function deviceKind(): { platform: string; name: string } {
  if (nativePlatform.isIOS) return { platform: 'ios', name: 'iPhone' }
  if (nativePlatform.isAndroid) return { platform: 'android', name: 'Android' }
  if (nativePlatform.isDesktopShell) return { platform: 'desktop', name: 'Компьютер' }
  return { platform: 'web', name: 'Браузер' }
}
