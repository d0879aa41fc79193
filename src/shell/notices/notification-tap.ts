import { isRecord } from '@/protocol/encoding'

type TapHandler = (chatId: string) => void

let waiting = ''
let handler: TapHandler | undefined

/** Opens the chat of a tapped notification. Until the app can, only the latest tap is kept. */
export function handNotificationTap(chatId: string): void {
  if (!chatId) return
  if (handler) handler(chatId)
  else waiting = chatId
}

export function setNotificationTapHandler(open?: TapHandler): void {
  handler = open
  const chatId = waiting
  if (!handler || !chatId) return
  waiting = ''
  handler(chatId)
}

/** Listens to the push worker, which reports taps on its notifications even while the page loads. */
export function listenForNotificationTaps(): void {
  globalThis.navigator.serviceWorker?.addEventListener('message', ({ data }) => {
    if (isRecord(data) && data.type === 'kiv-open-chat' && typeof data.chatId === 'string')
      handNotificationTap(data.chatId)
  })
}
