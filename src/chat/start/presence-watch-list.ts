import type { PoolRouter } from '@/relay/router'
import type { ChatState } from '../chat-state'

const WATCH_LIST_DELAY_MS = 250

export interface WatchListDeps {
  poolRouter: PoolRouter
  state: Pick<ChatState, 'membershipCache' | 'presence'>
}

/** Keeps the relay's presence watch list in step with the members of all loaded chats. */
export class PresenceWatchList {
  /** The DID of the identity that most recently opened a chat. */
  ownDid = ''
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #stopFollowing: () => void

  constructor(private readonly deps: WatchListDeps) {
    this.#stopFollowing = deps.state.membershipCache.onChanged(() => this.#refreshSoon())
  }

  async refresh(): Promise<void> {
    const { poolRouter, state } = this.deps
    const [pool] = poolRouter.getUserPools()
    if (!this.ownDid || !pool) return
    const { membershipCache, presence } = state
    const people = new Set(
      membershipCache.keys().flatMap((chatId) => membershipCache.get(chatId)!.getActiveDids()),
    )
    if (!people.size) return
    try {
      await presence.updateWatchList(pool.poolKey, pool.id, [...people], this.ownDid)
      poolRouter.refreshPresence()
    } catch (error) {
      console.error('[Lifecycle] Failed to update presence watch list:', error)
    }
  }

  stop(): void {
    this.#stopFollowing()
    clearTimeout(this.#timer)
  }

  /** Batches refreshes, because rosters change in bursts and each refresh pings every relay. */
  #refreshSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      void this.refresh()
    }, WATCH_LIST_DELAY_MS)
  }
}
