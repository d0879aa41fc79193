import { bytesToHex, getCrypto, utf8 } from '@/protocol/encoding'
import type { PresenceLink } from '@/relay/ports'

export const PRESENCE_HASH_LENGTH = 16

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

/** The people whose presence we watch in one pool, and which of them its relay knows about. */
export class PoolWatch {
  /** The DIDs that the relay has last reported as online. */
  readonly online = new Set<string>()
  /** The hash under which pings show the user online. Empty if there is none. */
  #ownHash = ''
  readonly #people = new DidHashTable()
  /** Times (µs) of the last updates, by DID. */
  readonly #updates = new Map<string, number>()
  /**
   * The hashes to watch. Compared by identity with the sent list: a different array must be sent to
   * the relay.
   */
  #watched: string[] = []
  #sent: { list: string[]; to: string } | undefined
  /** The index in the sent list at which the relay's last response ended. */
  #cursor = 0
  #newest: object | undefined
  #turn: Promise<void> = Promise.resolve()

  constructor(private readonly poolId: string) {}

  /** If several calls queue up while hashing, only the last is applied. */
  setPeople(poolKey: string, dids: readonly string[], ownDid: string): Promise<void> {
    const update = (this.#newest = {})
    const turn = this.#turn.then(async () => {
      if (update !== this.#newest) return
      await this.#people.compute(poolKey, ownDid ? [ownDid, ...dids] : dids)
      this.#ownHash = this.#people.getHash(ownDid) ?? ''
      const hashes = new Set(this.#people.allHashes())
      hashes.delete(this.#ownHash)
      const isSame =
        hashes.size === this.#watched.length && this.#watched.every((hash) => hashes.has(hash))
      if (!isSame) this.#watched = [...hashes]
    })
    this.#turn = turn.catch(() => {})
    return turn
  }

  /** The id of the connection that reports who is online. */
  get reportedBy(): string | undefined {
    return this.#sent?.to
  }

  isOwn = (did: string): boolean => this.#people.getHash(did) === this.#ownHash

  /** Returns those who are shown as online but no longer watched. */
  strangers = (): string[] => [...this.online].filter((did) => !this.#people.getHash(did))

  /** Returns what the next ping says. The watch list counts as sent with it. */
  takePingPayload(mode: 'full' | 'hidden', link: PresenceLink) {
    // Nothing has been hashed yet.
    if (!this.#people.size) return undefined
    const payload = {
      p: this.poolId,
      ...(mode === 'full' && this.#ownHash && { h: this.#ownHash }),
    }
    if (!link.carries) return payload
    if (this.#sent?.list === this.#watched && this.#sent.to === link.id) return payload
    this.#sent = { list: this.#watched, to: link.id }
    this.#cursor = 0
    return { ...payload, w: this.#watched }
  }

  /** Returns who is online among the next part of the sent list, which the relay's response covers. */
  readChunk(on: string[], c: number, link: PresenceLink): [did: string, isOnline: boolean][] {
    if (!link.carries || this.#sent?.to !== link.id) return []
    const { list } = this.#sent
    const end = c || list.length
    // A response to the previous list may have moved the cursor.
    const start = this.#cursor < end ? this.#cursor : 0
    this.#cursor = c
    const online = new Set(on)
    return list.slice(start, end).flatMap((hash) => {
      const did = this.#people.getDid(hash)
      return did ? [[did, online.has(hash)]] : []
    })
  }

  /** Returns the DID that an update is about, unless a later one has arrived already. */
  readUpdate(hash: string, ts?: number): string | undefined {
    const did = this.#people.getDid(hash)
    if (!did || (ts !== undefined && ts < (this.#updates.get(did) ?? 0))) return undefined
    if (ts !== undefined) this.#updates.set(did, ts)
    return did
  }

  markDirty(): void {
    this.#watched = [...this.#watched]
  }
}
