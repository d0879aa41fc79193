import { effectScope, type EffectScope, shallowReactive } from 'vue'

/**
 * Keeps one live follower per chat. Each follower is created in its own effect scope, which is
 * stopped when the chat is no longer followed.
 */
export class LiveFollowSet<Follower> {
  readonly #followers = shallowReactive(
    new Map<string, { follower: Follower; scope: EffectScope }>(),
  )

  constructor(private readonly follow: (chatId: string) => Follower) {}

  /** Returns the chat's follower, or undefined if the chat is not followed. Reactive. */
  get(chatId: string): Follower | undefined {
    return this.#followers.get(chatId)?.follower
  }

  values(): Follower[] {
    return Array.from(this.#followers.values(), ({ follower }) => follower)
  }

  /** Starts following a chat unless it is followed already. */
  add(chatId: string): void {
    if (this.#followers.has(chatId)) return
    const scope = effectScope(true)
    this.#followers.set(chatId, { follower: scope.run(() => this.follow(chatId))!, scope })
  }

  /** Stops following every chat that is not listed. */
  keepOnly(chatIds: readonly (string | undefined)[]): void {
    for (const [chatId, { scope }] of this.#followers) {
      if (chatIds.includes(chatId)) continue
      this.#followers.delete(chatId)
      scope.stop()
    }
  }
}
