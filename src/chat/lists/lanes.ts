const notBuilt = (): never => {
  throw new Error('[ChatViewLanes] Not built yet')
}

export interface ViewLane {
  chat: string
  onScreen: boolean
  nearBottom: boolean
}

/** Which chat views are on the screen and near their newest message. */
export class ChatViewLanes {
  claimLane: () => string = notBuilt
  setLane: (lane: string, chat: string, flags: Partial<Omit<ViewLane, 'chat'>>) => void = notBuilt
  releaseLane: (lane: string) => void = notBuilt
  setNearBottom: (chat: string, flag: boolean) => void = notBuilt
  isNearBottom: (chat: string) => boolean = notBuilt
  setOnScreen: (chat: string, flag: boolean) => void = notBuilt
  isOnScreen: (chat: string) => boolean = notBuilt
  claimOverlay: (prefix: string) => string = notBuilt
  setOverlay: (id: string, on: boolean) => void = notBuilt
  isCovered: () => boolean = notBuilt
  noteSettled: (chat: string) => void = notBuilt
  settledTick: (chat: string) => number = notBuilt
  forget: (chat: string) => void = notBuilt
  isDocumentVisible: () => boolean = notBuilt
  isLiveViewing: (chat: string) => boolean = notBuilt
  clear: () => void = notBuilt
}
