import { shallowReactive } from 'vue'

export interface ViewLane {
  chat: string
  onScreen: boolean
  nearBottom: boolean
}

type LaneFlags = Partial<Omit<ViewLane, 'chat'>>

/** Which chat views are on the screen and near their newest message. */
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

  /** Flags that are left out stay, or are false when the lane shows another chat than before. */
  setLane(lane: string, chat: string, flags: LaneFlags): void {
    const known = this.#lanes.get(lane)
    const before = known?.chat === chat ? known : undefined
    const onScreen = flags.onScreen ?? before?.onScreen ?? false
    const nearBottom = flags.nearBottom ?? before?.nearBottom ?? false
    // Scrolling says the same again and again.
    if (before?.onScreen === onScreen && before.nearBottom === nearBottom) return
    this.#lanes.set(lane, { chat, onScreen, nearBottom })
  }

  releaseLane(lane: string): void {
    this.#lanes.delete(lane)
    this.#places.delete(lane)
  }

  /** The view can tell the id of the first message in it. It is asked only when that matters. */
  setPlace(lane: string, place: () => string | undefined): void {
    this.#places.set(lane, place)
  }

  placeIn(chat: string): string | undefined {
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

  /** The chat's timeline stands where it is to stand, after it was opened or jumped. */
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

  /** Whether somebody may be watching the chat's newest messages come in. */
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
