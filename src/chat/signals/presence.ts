import { shallowRef } from 'vue'
import { bytesToHex, getCrypto, utf8 } from '@/protocol/encoding'
import type { Presence, PresenceLink, PresenceMode } from '@/relay/ports'
import { Listeners } from '@/base/listeners'

export const PRESENCE_HASH_LENGTH = 16
export const LAST_SEEN_LIMIT = 2000
const LAST_SEEN = 'kiv.presence.lastSeen'

/** The relay knows people only by these. */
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

/** People and their hashes, in both directions. */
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

  /** Holds these people and nobody else. Until the last hash is made, the table stays as it was. */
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

/** When each person was last online, in milliseconds. Outlives the page. */
export class LastSeenMap {
  /** Whoever was seen last stands last. */
  #at = new Map<string, number>()
  #dirty = false

  of = (did: string): number | undefined => this.#at.get(did)

  /** Whether that is news. */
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
      // What cannot be read is learned anew.
    }
  }

  save(storage: Pick<Storage, 'setItem'> | undefined): void {
    if (!this.#dirty || !storage) return
    this.#dirty = false
    try {
      storage.setItem(LAST_SEEN, JSON.stringify(Object.fromEntries(this.#at)))
    } catch {
      // Full or forbidden: then the times live as long as the page.
    }
  }

  forget(): void {
    this.#dirty ||= this.#at.size > 0
    this.#at.clear()
  }
}

const isTime = (entry: [string, unknown]): entry is [string, number] =>
  typeof entry[1] === 'number' && entry[1] > 0

/** Who of the watched people is online. */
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
  /** Hashes to watch. While it is not the very list that was sent, the relay must get it. */
  #watched: string[] = []
  #sent: { list: string[]; to: string | undefined } | undefined
  /** Where in the list as sent the relay's last answer ended. */
  #cursor = 0
  #newest: object | undefined
  #turn: Promise<void> = Promise.resolve()

  /** Rises whenever somebody comes or goes. */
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

  /** Hears the DID of a watched person who comes online. */
  onCameOnline = (listener: (did: string) => void): (() => void) => this.#cameOnline.add(listener)

  /** Of several lists that wait for the hashing of one before them, only the last is taken. */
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
    // An answer to the list before this one may have moved the cursor.
    const start = this.#cursor < end ? this.#cursor : 0
    this.#cursor = c

    const online = new Set(on)
    const changed: string[] = []
    for (const hash of list.slice(start, end)) {
      const did = this.#people.getDid(hash)
      if (did && this.#show(did, online.has(hash))) changed.push(did)
    }
    this.lastSeen.save(pageStorage())
    this.#tell(changed)
  }

  applyUpdate(h: string, on: boolean, ts?: number): void {
    const did = this.#people.getDid(h)
    if (!did || (ts !== undefined && ts < (this.#updates.get(did) ?? 0))) return
    if (ts !== undefined) this.#updates.set(did, ts)
    if (this.#show(did, on)) this.#tell([did])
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
    this.#tell(gone)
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
    this.#tell(dropped.filter((did) => this.#online.delete(did)))
  }

  /** False when another connection has the list. */
  #isWatching(link: PresenceLink | undefined): boolean {
    return !link || !this.#sent?.to || this.#sent.to === link.id
  }

  /** Whether that is news. */
  #show(did: string, isOnline: boolean): boolean {
    if (isOnline) this.lastSeen.note(did, Date.now())
    if (this.#online.has(did) === isOnline) return false
    if (isOnline) this.#online.add(did)
    else this.#online.delete(did)
    return true
  }

  #tell(changed: readonly string[]): void {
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
