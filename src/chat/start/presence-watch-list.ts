import { combineStops } from '@/base/combine-stops'
import type { PoolRouter } from '@/relay/router'
import type { ChatState } from '../chat-state'
import type { ChatPorts } from '../ports'
import { didOrAvatarId, type OwnIdentities } from '../own-identities'

const WATCH_LIST_DELAY_MS = 250
/** How often a new device looks whether it may show the user online yet. */
const SETTINGS_CHECK_MS = 1000

export interface WatchListDeps {
  /** The others see the current identity online. */
  identities: Pick<OwnIdentities, 'current'>
  poolRouter: PoolRouter
  state: Pick<ChatState, 'membershipCache' | 'presence'>
  ports(): Pick<ChatPorts, 'account'>
}

/** Keeps the presence watch list of each pool in step with the members of its chats. */
export class PresenceWatchList {
  /** By chat: the person who invited us. */
  readonly #inviters = new Map<string, readonly string[]>()
  #timer: ReturnType<typeof setTimeout> | undefined
  #settingsCheck: ReturnType<typeof setInterval> | undefined
  readonly #stopFollowing: () => void

  constructor(private readonly deps: WatchListDeps) {
    this.#stopFollowing = combineStops(
      deps.state.membershipCache.onChanged(() => this.refreshSoon()),
      // Chats whose pool was missing have been left out so far.
      deps.poolRouter.onPoolsChanged(() => this.refreshSoon()),
    )
  }

  /** Watches the person who invited us to a chat for as long as we do not know its members. */
  watchInviter(chatId: string, did: string): void {
    this.#inviters.set(chatId, [did])
    this.refreshSoon()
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
    const people = this.#peopleByPool()
    if (!current || !people.size) return
    const { presence } = state
    try {
      presence.keepPools([...people.keys()])
      for (const [poolId, dids] of people) {
        const { poolKey } = poolRouter.getPool(poolId)!
        await presence.updateWatchList(poolKey, poolId, [...dids], didOrAvatarId(current))
      }
      poolRouter.refreshPresence()
      this.#refreshWithSettings()
    } catch (error) {
      console.error('[Lifecycle] Failed to update presence watch list:', error)
    }
  }

  stop(): void {
    this.#stopFollowing()
    clearTimeout(this.#timer)
    clearInterval(this.#settingsCheck)
  }

  /** Refreshes once more when the account's settings have arrived: only then do the others see the user online. */
  #refreshWithSettings(): void {
    const { account } = this.deps.ports()
    if (!account?.awaitsSettings()) return
    this.#settingsCheck ??= setInterval(() => {
      if (account.awaitsSettings()) return
      clearInterval(this.#settingsCheck)
      this.#settingsCheck = undefined
      void this.refresh()
    }, SETTINGS_CHECK_MS)
  }

  /** Returns the members of the loaded chats. Pools without chats are left out. */
  #peopleByPool(): Map<string, Set<string>> {
    const { poolRouter, state } = this.deps
    const people = new Map<string, Set<string>>()
    for (const chatId of state.membershipCache.keys()) {
      const pool = poolRouter.getPoolForChat(chatId)
      const members = state.membershipCache.get(chatId)?.getActiveDids() ?? []
      const dids = members.length ? members : (this.#inviters.get(chatId) ?? [])
      if (!pool || pool.type === 'vault' || !dids.length) continue
      const known = people.get(pool.id) ?? new Set()
      for (const did of dids) known.add(did)
      people.set(pool.id, known)
    }
    return people
  }
}
