import { shallowRef } from 'vue'
import { bytesToHex, getCrypto, utf8 } from '@/protocol/encoding'
import type { Presence, PresenceLink, PresenceMode } from '@/relay/ports'
import { Listeners } from '@/base/listeners'

export const PRESENCE_HASH_LENGTH = 16
export const LAST_SEEN_LIMIT = 2000
const LAST_SEEN = 'kiv.presence.lastSeen'

/**
 * Returns a function that hashes a DID with the pool key. For presence, the relay sees only these
 * hashes.
 */
async function presenceHashes(poolKey: string): Promise<(did: string) => Promise<string>> {
  const { subtle } = getCrypto()
  const algorithm = { name: 'HMAC', hash: 'SHA-256' }
  const key = await subtle.importKey('raw', utf8(poolKey), algorithm, false, ['sign'])
  return async (did) =>
    bytesToHex(new Uint8Array(await subtle.sign('HMAC', key, utf8(did)))).slice(
      0,
      PRESENCE_HASH_LENGTH,
    )
}

export const presenceHashOf = async (poolKey: string, did: string): Promise<string> =>
  (await presenceHashes(poolKey))(did)

/** A two-way map between DIDs and their presence hashes. */
export class DidHashTable {
  #poolKey = ''
  #hashes = new Map<string, string>()
  #dids = new Map<string, string>()

  get size(): number {
    return this.#dids.size
  }

  getHash = (did: string): string | undefined => this.#hashes.get(did)
  getDid = (hash: string): string | undefined => this.#dids.get(hash)
  allHashes = (): string[] => [...this.#dids.keys()]

  /**
   * Replaces the table's contents with these DIDs. The old contents stay visible until all hashes
   * are ready.
   */
  async compute(poolKey: string, dids: Iterable<string>): Promise<void> {
    const people = [...new Set(dids)]
    const hash = await presenceHashes(poolKey)
    const known = poolKey === this.#poolKey ? this.#hashes : undefined
    const hashes = await Promise.all(people.map(async (did) => known?.get(did) ?? hash(did)))
    this.#poolKey = poolKey
    this.#hashes = new Map(people.map((did, at) => [did, hashes[at]!]))
    this.#dids = new Map(people.map((did, at) => [hashes[at]!, did]))
  }
}

/** When each user was last online (ms). Persisted in local storage. */
export class LastSeenMap {
  /** Ordered from least to most recently seen. */
  #at = new Map<string, number>()
  #dirty = false

  of = (did: string): number | undefined => this.#at.get(did)

  /** Records when a user was seen. Returns false unless the time is newer than the stored one. */
  note(did: string, at: number): boolean {
    if (!did || !Number.isFinite(at) || at <= (this.#at.get(did) ?? 0)) return false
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

/** Tracks which of the watched users are online. */
export class PresenceStore implements Presence {
  readonly lastSeen = new LastSeenMap()
  readonly #version = shallowRef(0)
  readonly #initialized = shallowRef(false)
  readonly #online = new Set<string>()
  readonly #cameOnline = new Listeners<[did: string]>('[Presence] cameOnline handler error:')
  /** Times (µs) of the last updates, by DID. */
  readonly #updates = new Map<string, number>()
  #people = new DidHashTable()
  #poolId = ''
  #ownDid = ''
  /**
   * The hashes to watch. Compared by identity with the sent list: a different array must be sent to
   * the relay.
   */
  #watched: string[] = []
  #sent: { list: string[]; to: string | undefined } | undefined
  /** The index in the sent list at which the relay's last response ended. */
  #cursor = 0
  #newest: object | undefined
  #turn: Promise<void> = Promise.resolve()

  /** Increases whenever a user goes online or offline. */
  get version(): number {
    return this.#version.value
  }

  get onlineCount(): number {
    return this.version && this.#online.size
  }

  get initialized(): boolean {
    return this.#initialized.value
  }

  isOnline = (did: string): boolean => this.version > 0 && this.#online.has(did)
  lastSeenAt = (did: string): number | undefined => this.lastSeen.of(did)
  getMyDid = (): string => this.#ownDid

  /**
   * Calls the listener with the DID of each watched user who comes online. Returns a function that
   * unsubscribes.
   */
  onCameOnline = (listener: (did: string) => void): (() => void) => this.#cameOnline.add(listener)

  /** Sets the users to watch. If several calls queue up while hashing, only the last is applied. */
  updateWatchList(
    poolKey: string,
    poolId: string,
    dids: readonly string[],
    ownDid = '',
  ): Promise<void> {
    const update = (this.#newest = {})
    const turn = this.#turn.then(async () => {
      if (update !== this.#newest) return
      const people = this.#people
      await people.compute(poolKey, ownDid ? [ownDid, ...dids] : dids)
      if (people === this.#people) this.#watch(poolId, ownDid)
    })
    this.#turn = turn.catch(() => {})
    return turn
  }

  getPingPayload(mode: PresenceMode, link?: PresenceLink) {
    if (mode === 'economy' || !this.initialized) return undefined
    if (link && !link.serves(this.#poolId)) return undefined
    const ownHash = this.#people.getHash(this.#ownDid)
    const payload = { p: this.#poolId, ...(mode === 'full' && ownHash && { h: ownHash }) }
    if (link && !link.carries(this.#poolId)) return payload
    if (this.#sent?.list === this.#watched && this.#isWatching(link)) return payload
    this.#sent = { list: this.#watched, to: link?.id }
    this.#cursor = 0
    return { ...payload, w: this.#watched }
  }

  processChunk(on: string[], c: number, link?: PresenceLink): void {
    if (link && !(link.carries(this.#poolId) && this.#isWatching(link))) return
    const list = this.#sent?.list ?? this.#watched
    const end = c || list.length
    // A response to the previous list may have moved the cursor.
    const start = this.#cursor < end ? this.#cursor : 0
    this.#cursor = c

    const online = new Set(on)
    const changed: string[] = []
    for (const hash of list.slice(start, end)) {
      const did = this.#people.getDid(hash)
      if (did && this.#show(did, online.has(hash))) changed.push(did)
    }
    this.lastSeen.save(pageStorage())
    this.#notify(changed)
  }

  applyUpdate(h: string, on: boolean, ts?: number): void {
    const did = this.#people.getDid(h)
    if (!did || (ts !== undefined && ts < (this.#updates.get(did) ?? 0))) return
    if (ts !== undefined) this.#updates.set(did, ts)
    if (this.#show(did, on)) this.#notify([did])
  }

  forgetOnline(link: PresenceLink): void {
    if (!this.#isWatching(link)) return
    const gone = [...this.#online]
    this.#online.clear()
    this.#notify(gone)
  }

  markWatchListDirty(): void {
    this.#watched = [...this.#watched]
  }

  reset(): void {
    this.lastSeen.save(pageStorage())
    const gone = [...this.#online]
    this.#online.clear()
    this.#updates.clear()
    this.#people = new DidHashTable()
    this.#poolId = this.#ownDid = ''
    this.#watched = []
    this.#sent = this.#newest = undefined
    this.#cursor = 0
    this.#initialized.value = false
    this.#notify(gone)
  }

  #watch(poolId: string, ownDid: string): void {
    this.#poolId = poolId
    this.#ownDid = ownDid
    const ownHash = this.#people.getHash(ownDid)
    const hashes = new Set(this.#people.allHashes())
    if (ownHash) hashes.delete(ownHash)
    const isSame =
      hashes.size === this.#watched.length && this.#watched.every((hash) => hashes.has(hash))
    if (!isSame) this.#watched = [...hashes]

    if (!this.initialized) this.lastSeen.load(pageStorage())
    this.#initialized.value = true
    const dropped = [...this.#online].filter((did) => !this.#people.getHash(did))
    this.#notify(dropped.filter((did) => this.#online.delete(did)))
  }

  /** False if the watch list was sent on a different connection. */
  #isWatching(link: PresenceLink | undefined): boolean {
    return !link || !this.#sent?.to || this.#sent.to === link.id
  }

  /** Sets a user's online state. Returns whether it changed. */
  #show(did: string, isOnline: boolean): boolean {
    if (isOnline) this.lastSeen.note(did, Date.now())
    if (this.#online.has(did) === isOnline) return false
    if (isOnline) this.#online.add(did)
    else this.#online.delete(did)
    return true
  }

  #notify(changed: readonly string[]): void {
    if (!changed.length) return
    this.#version.value++
    for (const did of changed)
      if (this.#online.has(did) && did !== this.#ownDid) this.#cameOnline.emit(did)
  }
}

function pageStorage(): Storage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined
  }
}
