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
