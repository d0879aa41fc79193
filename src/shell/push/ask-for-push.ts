import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'
import { askPermission, webPushSupported } from './web-push-permission'

const ASKED_AT_KEY = 'kiv.pushAsk.askedAt'
const DISMISSED_AT_KEY = 'kiv.pushBanner.dismissedAt'
const PUSH_BANNER_PAUSE_MS = 7 * 24 * 60 * 60 * 1000

/** Brings the subscription in step with the permission, in the background. */
export function reconcileSoon(): void {
  import('./web-push-service')
    .then(({ getWebPushService }) => getWebPushService().reconcile())
    .catch((error: unknown) => console.error('[Push] Подписка на пуши не оформлена:', error))
}

/** Asks for permission and subscribes. Call it directly from a press. */
export async function askAndSubscribe(): Promise<void> {
  try {
    if ((await askPermission()) === 'granted') reconcileSoon()
  } catch (error) {
    console.error('[Push] Разрешение на уведомления не получено:', error)
  }
}

/** Asks for permission once per device, when the user opens a chat. */
export function askPushOnChatOpen(chatCount: number): void {
  if (!chatCount || !mayAsk() || storedTime(ASKED_AT_KEY) !== undefined) return
  writeLocalStorage(ASKED_AT_KEY, String(Date.now()))
  void askAndSubscribe()
}

/** Whether to offer notifications above the chat list. "Not now" hides the offer for a week. */
export const shouldShowPushBanner = (): boolean =>
  mayAsk() && Date.now() - (storedTime(DISMISSED_AT_KEY) ?? -Infinity) >= PUSH_BANNER_PAUSE_MS

export const dismissPushBanner = (): void => writeLocalStorage(DISMISSED_AT_KEY, String(Date.now()))

const mayAsk = (): boolean => webPushSupported() && Notification.permission === 'default'

function storedTime(key: string): number | undefined {
  const text = readLocalStorage(key)
  const time = Number(text)
  return text && Number.isFinite(time) ? time : undefined
}
