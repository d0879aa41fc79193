import type { PoolRouter } from '@/relay/router'
import type { ChatDatabase } from '@/storage/database'
import type { ChatState } from '../chat-state'
import { didOrAvatarId, type OwnIdentities } from '../own-identities'

const WATCH_LIST_DELAY_MS = 250

export interface WatchListDeps {
  db: Pick<ChatDatabase, 'chats'>
  /** The others see the current identity online. */
  identities: Pick<OwnIdentities, 'current'>
  poolRouter: PoolRouter
  state: Pick<ChatState, 'membershipCache' | 'presence'>
}

/** Keeps the presence watch list of each pool in step with the members of its chats. */
export class PresenceWatchList {
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #stopFollowing: () => void

  constructor(private readonly deps: WatchListDeps) {
    this.#stopFollowing = deps.state.membershipCache.onChanged(() => this.refreshSoon())
  }

  /** Batches refreshes, because rosters change in bursts and each refresh pings every relay. */
  refreshSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      void this.refresh()
    }, WATCH_LIST_DELAY_MS)
  }

  async refresh(): Promise<void> {
    const { identities, poolRouter, state } = this.deps
    const current = identities.current()
    if (!current) return
    const { presence } = state
    try {
      const people = await this.#peopleByPool()
      if (!people.size) return
      presence.keepPools([...people.keys()])
      for (const [poolId, dids] of people) {
        const { poolKey } = poolRouter.getPool(poolId)!
        await presence.updateWatchList(poolKey, poolId, [...dids], didOrAvatarId(current))
      }
      poolRouter.refreshPresence()
    } catch (error) {
      console.error('[Lifecycle] Failed to update presence watch list:', error)
    }
  }

  stop(): void {
    this.#stopFollowing()
    clearTimeout(this.#timer)
  }

  /**
   * Returns the members of the loaded chats, and who invited us to those whose members we don't know
   * yet. Pools without chats are left out.
   */
  async #peopleByPool(): Promise<Map<string, Set<string>>> {
    const { db, poolRouter, state } = this.deps
    const unassembled = await db.chats
      .filter(({ assemblyMissing }) => assemblyMissing === 'genesis')
      .toArray()
    const people = new Map<string, Set<string>>()
    const add = (chatId: string, dids: readonly string[]) => {
      const pool = poolRouter.getPoolForChat(chatId)
      if (!pool || pool.type === 'vault' || !dids.length) return
      const known = people.get(pool.id) ?? new Set()
      for (const did of dids) known.add(did)
      people.set(pool.id, known)
    }
    for (const chatId of state.membershipCache.keys())
      add(chatId, state.membershipCache.get(chatId)?.getActiveDids() ?? [])
    for (const { id, createdBy } of unassembled) add(id, createdBy ? [createdBy] : [])
    return people
  }
}
