import { shallowRef } from 'vue'
import type { Presence, PresenceLink, PresenceMode } from '@/relay/ports'
import { Listeners } from '@/base/listeners'
import { PoolWatch } from './pool-watch'

export const LAST_SEEN_LIMIT = 2000
const LAST_SEEN = 'kiv.presence.lastSeen'

/** When each user was last online (ms). Persisted in local storage. */
export class LastSeenMap {
  /** Ordered from least to most recently seen. */
  #at = new Map<string, number>()
  #dirty = false

  /** Leaves out times in the future: this device's clock was fast when it stored them. */
  of = (did: string): number | undefined => {
    const at = this.#at.get(did)
    return at !== undefined && at <= Date.now() ? at : undefined
  }

  /** Records when a user was seen. Returns false unless the time is newer than the stored one. */
  note(did: string, at: number): boolean {
    if (!did || !Number.isFinite(at) || at <= (this.of(did) ?? 0)) return false
    this.#at.delete(did)
    this.#at.set(did, at)
    for (const longest of this.#at.keys()) {
      if (this.#at.size <= LAST_SEEN_LIMIT) break
      this.#at.delete(longest)
    }
    this.#dirty = true
    return true
  }

  load(storage: Pick<Storage, 'getItem'> | undefined): void {
    try {
      const stored: unknown = JSON.parse(storage?.getItem(LAST_SEEN) ?? '{}')
      const times = Object.entries(stored as object).filter(isTime)
      for (const [did, at] of times.sort((a, b) => a[1] - b[1])) this.note(did, at)
      this.#dirty = false
    } catch {
      // Ignore unreadable data: the times will be collected again.
    }
  }

  save(storage: Pick<Storage, 'setItem'> | undefined): void {
    if (!this.#dirty || !storage) return
    this.#dirty = false
    try {
      storage.setItem(LAST_SEEN, JSON.stringify(Object.fromEntries(this.#at)))
    } catch {
      // Storage is full or blocked, so the times are kept only in memory.
    }
  }

  forget(): void {
    this.#dirty ||= this.#at.size > 0
    this.#at.clear()
  }
}

const isTime = (entry: [string, unknown]): entry is [string, number] =>
  typeof entry[1] === 'number' && entry[1] > 0

/** Tracks which of the watched users are online, in each pool. */
export class PresenceStore implements Presence {
  readonly lastSeen = new LastSeenMap()
  readonly #version = shallowRef(0)
  readonly #initialized = shallowRef(false)
  readonly #watches = new Map<string, PoolWatch>()
  readonly #onlineSince = new Map<string, number>()
  readonly #cameOnline = new Listeners<[did: string]>('[Presence] cameOnline handler error:')

  /** Increases whenever a user goes online or offline. */
  get version(): number {
    return this.#version.value
  }

  get onlineCount(): number {
    const online = [...this.#watches.values()].flatMap((watch) => [...watch.online])
    return this.version && new Set(online).size
  }

  get initialized(): boolean {
    return this.#initialized.value
  }

  isOnline = (did: string): boolean => this.version > 0 && this.#isSeen(did)
  /** Whether this relay reports the user. Someone who is online elsewhere may be out of reach here. */
  isOnlineAt = (connectionId: string, did: string): boolean =>
    this.version > 0 && this.#isSeen(did, connectionId)
  /** When a relay first reported the user, if they have been online since (ms). */
  onlineSince = (did: string): number | undefined =>
    this.isOnline(did) ? this.#onlineSince.get(did) : undefined
  lastSeenAt = (did: string): number | undefined => this.lastSeen.of(did)

  /**
   * Calls the listener with the DID of each watched user who comes online. Returns a function that
   * unsubscribes.
   */
  onCameOnline = (listener: (did: string) => void): (() => void) => this.#cameOnline.add(listener)

  /**
   * Sets the users to watch in a pool. If several calls queue up while hashing, only the last is
   * applied.
   */
  async updateWatchList(
    poolKey: string,
    poolId: string,
    dids: readonly string[],
    ownDid = '',
  ): Promise<void> {
    const watch = this.#watches.get(poolId) ?? new PoolWatch(poolId)
    this.#watches.set(poolId, watch)
    await watch.setPeople(poolKey, dids, ownDid)
    if (this.#watches.get(poolId) !== watch) return
    if (!this.initialized) this.lastSeen.load(pageStorage())
    this.#initialized.value = true
    this.#dropOnline(watch, watch.strangers())
  }

  /** Forgets the pools that are not among these. */
  keepPools(poolIds: readonly string[]): void {
    for (const [poolId, watch] of this.#watches) {
      if (poolIds.includes(poolId)) continue
      this.#dropOnline(watch)
      this.#watches.delete(poolId)
    }
  }

  getPingPayload = (mode: PresenceMode, link: PresenceLink) =>
    mode === 'economy' ? undefined : this.#watches.get(link.poolId)?.takePingPayload(mode, link)

  processChunk(on: string[], c: number, link: PresenceLink): void {
    const watch = this.#watches.get(link.poolId)
    if (!watch) return
    this.#change(watch, watch.readChunk(on, c, link))
    this.lastSeen.save(pageStorage())
  }

  applyUpdate(h: string, on: boolean, ts: number | undefined, connectionId: string): void {
    for (const watch of this.#watches.values()) {
      const did = watch.reportedBy === connectionId && watch.readUpdate(h, ts)
      if (did) this.#change(watch, [[did, on]])
    }
  }

  forgetOnline(connectionId: string): void {
    for (const watch of this.#watches.values())
      if (watch.reportedBy === connectionId) this.#dropOnline(watch)
  }

  markWatchListDirty(): void {
    for (const watch of this.#watches.values()) watch.markDirty()
  }

  reset(): void {
    this.lastSeen.save(pageStorage())
    this.keepPools([])
    this.#initialized.value = false
  }

  #isSeen(did: string, connectionId?: string): boolean {
    for (const { online, reportedBy } of this.#watches.values())
      if (online.has(did) && (!connectionId || reportedBy === connectionId)) return true
    return false
  }

  #dropOnline(watch: PoolWatch, dids: Iterable<string> = watch.online): void {
    this.#change(
      watch,
      Array.from(dids, (did) => [did, false]),
    )
  }

  /** Applies what a relay has said of users, and tells the listeners about those who have come. */
  #change(watch: PoolWatch, states: readonly [did: string, isOnline: boolean][]): void {
    const came: string[] = []
    let isChanged = false
    for (const [did, isOnline] of states) {
      if (isOnline) this.lastSeen.note(did, Date.now())
      if (watch.online.has(did) === isOnline) continue
      isChanged = true
      if (isOnline && !watch.isOwn(did) && !this.#isSeen(did)) {
        this.#onlineSince.set(did, Date.now())
        came.push(did)
      }
      if (isOnline) watch.online.add(did)
      else watch.online.delete(did)
    }
    if (isChanged) this.#version.value++
    for (const did of came) this.#cameOnline.emit(did)
  }
}

function pageStorage(): Storage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined
  }
}
