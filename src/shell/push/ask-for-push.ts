import { readonly, shallowRef } from 'vue'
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
  updatePushBanner()
}

/** Asks for permission once per device, when the user opens a chat. */
export function askPushOnChatOpen(chatCount: number): void {
  if (!chatCount || !mayAsk() || storedTime(ASKED_AT_KEY) !== undefined) return
  writeLocalStorage(ASKED_AT_KEY, String(Date.now()))
  void askAndSubscribe()
}

const isBannerShown = shallowRef(false)
/** Whether to offer notifications above the chat list. */
export const isPushBannerShown = readonly(isBannerShown)

/** Shows the offer while the user has not decided. "Not now" hides it for a week. */
export function updatePushBanner(): void {
  const pause = Date.now() - (storedTime(DISMISSED_AT_KEY) ?? -Infinity)
  isBannerShown.value = mayAsk() && pause >= PUSH_BANNER_PAUSE_MS
}

export function dismissPushBanner(): void {
  writeLocalStorage(DISMISSED_AT_KEY, String(Date.now()))
  // Hidden even if the browser refuses storage.
  isBannerShown.value = false
}

const mayAsk = (): boolean => webPushSupported() && Notification.permission === 'default'

function storedTime(key: string): number | undefined {
  const text = readLocalStorage(key)
  const time = Number(text)
  return text && Number.isFinite(time) ? time : undefined
}
