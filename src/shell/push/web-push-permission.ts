import { nativePlatform } from '@/platform/native/native-platform'
import { setPushOff } from '@/platform/notifications'

// This part belongs to the first load: browsers ask the user only in direct response to a press, so
// nothing may be awaited before the question.

/** The user agent of the desktop shell contains this, even before its bridge is there. */
const DESKTOP_SHELL_MARKER = 'KivDesktop'

export const webPushSupported = (): boolean =>
  typeof window !== 'undefined' &&
  'serviceWorker' in navigator &&
  'PushManager' in window &&
  'Notification' in window &&
  !nativePlatform.isNative &&
  !navigator.userAgent.includes(DESKTOP_SHELL_MARKER)

/**
 * Asks the user to allow notifications, unless they have decided before. Granting them also undoes
 * an earlier "off".
 */
export async function askPermission(): Promise<NotificationPermission | 'unsupported'> {
  if (!webPushSupported()) return 'unsupported'
  const permission =
    Notification.permission === 'default'
      ? await Notification.requestPermission()
      : Notification.permission
  if (permission === 'granted') setPushOff(false)
  return permission
}
