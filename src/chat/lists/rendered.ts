const notBuilt = (): never => {
  throw new Error('[RenderedChats] Not built yet')
}

/** The chats that something on the page draws, or drew a short while ago. */
export class RenderedChats {
  readonly ttlMs: number = 300_000
  enter: (chat: string) => void = notBuilt
  leave: (chat: string) => void = notBuilt
  isRendered: (chat: string) => boolean = notBuilt
  forget: (chat: string) => void = notBuilt
  onExpire: (callback: (chat: string) => void) => void = notBuilt
  snapshot: () => { chatId: string; renderers: number; expiresAt?: number }[] = notBuilt
  clear: () => void = notBuilt
}
