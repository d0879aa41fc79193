import { shallowReactive } from 'vue'

export interface ViewLane {
  chat: string
  onScreen: boolean
  nearBottom: boolean
}

type LaneFlags = Partial<Omit<ViewLane, 'chat'>>

/** Tracks which chat views (lanes) are on screen and scrolled near the newest message. */
export class ChatViewLanes {
  readonly #lanes = shallowReactive(new Map<string, ViewLane>())
  /** Dialogs and panels that cover the chats. */
  readonly #overlays = shallowReactive(new Set<string>())
  readonly #settled = shallowReactive(new Map<string, number>())
  readonly #places = new Map<string, () => string | undefined>()
  #lastLane = 0
  #lastOverlay = 0

  claimLane(): string {
    return `lane:${++this.#lastLane}`
  }

  /**
   * Updates a lane. Omitted flags keep their value, or reset to false if the lane switched to
   * another chat.
   */
  setLane(lane: string, chat: string, flags: LaneFlags): void {
    const known = this.#lanes.get(lane)
    const before = known?.chat === chat ? known : undefined
    const onScreen = flags.onScreen ?? before?.onScreen ?? false
    const nearBottom = flags.nearBottom ?? before?.nearBottom ?? false
    // Scrolling reports the same flags repeatedly; don't trigger reactive updates for that.
    if (before?.onScreen === onScreen && before.nearBottom === nearBottom) return
    this.#lanes.set(lane, { chat, onScreen, nearBottom })
  }

  releaseLane(lane: string): void {
    this.#lanes.delete(lane)
    this.#places.delete(lane)
  }

  /**
   * Registers a callback that returns the id of the lane's first visible message. It is called only
   * on demand.
   */
  setFirstVisibleGetter(lane: string, place: () => string | undefined): void {
    this.#places.set(lane, place)
  }

  firstVisibleMessageId(chat: string): string | undefined {
    for (const [lane, shown] of this.#lanes) {
      const place = shown.chat === chat && this.#places.get(lane)?.()
      if (place) return place
    }
    return undefined
  }

  setNearBottom(chat: string, flag: boolean): void {
    this.setLane(`sole:${chat}`, chat, { nearBottom: flag })
  }

  isNearBottom(chat: string): boolean {
    return this.#some(chat, ({ nearBottom }) => nearBottom)
  }

  setOnScreen(chat: string, flag: boolean): void {
    this.setLane(`sole:${chat}`, chat, { onScreen: flag })
  }

  isOnScreen(chat: string): boolean {
    return this.#some(chat, ({ onScreen }) => onScreen)
  }

  claimOverlay(prefix: string): string {
    return `${prefix}:${++this.#lastOverlay}`
  }

  setOverlay(id: string, on: boolean): void {
    if (on) this.#overlays.add(id)
    else this.#overlays.delete(id)
  }

  isCovered(): boolean {
    return this.#overlays.size > 0
  }

  /** Records that the chat's timeline has reached its scroll position after opening or jumping. */
  noteSettled(chat: string): void {
    if (chat) this.#settled.set(chat, this.settledTick(chat) + 1)
  }

  settledTick(chat: string): number {
    return this.#settled.get(chat) ?? 0
  }

  forget(chat: string): void {
    for (const [lane, shown] of this.#lanes) if (shown.chat === chat) this.#lanes.delete(lane)
    this.#settled.delete(chat)
  }

  isDocumentVisible(): boolean {
    return globalThis.document?.visibilityState !== 'hidden'
  }

  /** Whether the user may be watching the chat's newest messages as they arrive. */
  isLiveViewing(chat: string): boolean {
    return (
      this.isDocumentVisible() &&
      this.#some(chat, ({ onScreen, nearBottom }) => onScreen && nearBottom)
    )
  }

  clear(): void {
    this.#lanes.clear()
    this.#settled.clear()
    this.#overlays.clear()
  }

  #some(chat: string, test: (lane: ViewLane) => boolean): boolean {
    return [...this.#lanes.values()].some((lane) => lane.chat === chat && test(lane))
  }
}
