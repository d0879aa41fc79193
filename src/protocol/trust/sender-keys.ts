import { isSelfKeyedEnvelope } from '../events/envelope'
import { verifyDidOwnership } from '../crypto/did'
import type { IntroductionView, ProtocolEvent, IntroductionProvider } from '../types'

export interface SenderKey {
  hotPublicKey: string
  /** Empty if the key was proven by the event itself rather than taken from a seat. */
  avatarId: string
  /** When the seat's key was announced. */
  hotKeyAt?: Date | string
}

/** Returns all hot keys that a member has proven in the chat's log, in any order. */
export type ProvenKeySource = (chatId: string, did: string) => Promise<Iterable<string>>

/** Looks up the hot keys that a sender signs with. */
export interface SenderKeyResolver {
  resolve(chatId: string, did: string, event?: ProtocolEvent): Promise<SenderKey | null>
  /**
   * Returns the hot keys that may have signed an event at `ts` (microseconds), current key first.
   */
  keysAt(chatId: string, did: string, ts: number): Promise<string[]>
  invalidate?(chatId: string, did?: string): void
  clear?(): void
  preload?(chatId: string): Promise<void>
  stats?(): { chats: number; totalKeys: number }
}

const MAX_AGE_MS = 300_000

interface KnownKey extends SenderKey {
  cachedAt: number
}

/**
 * Resolves a sender's current key from their seat, and earlier keys from the proofs in the chat's
 * log.
 */
export class JournalSenderKeyResolver implements SenderKeyResolver {
  readonly cache = new Map<string, Map<string, KnownKey>>()
  /** Lookups in flight, shared between concurrent callers. Invalidation replaces the map. */
  private inFlight = new Map<string, Promise<unknown>>()

  /**
   * @param introProvider must also return inactive seats, so that former members still have a key
   * @param provenKeys called only for events that may predate the current key
   */
  constructor(
    readonly introProvider: IntroductionProvider,
    private readonly provenKeys: ProvenKeySource = async () => [],
  ) {}

  async resolve(chatId: string, did: string, event?: ProtocolEvent): Promise<SenderKey | null> {
    const ownKey = event && (await provenByItself(event, did))
    if (ownKey) return { hotPublicKey: ownKey, avatarId: '' }
    return this.known(chatId, did) ?? this.shared('seat', chatId, did, () => this.ask(chatId, did))
  }

  async keysAt(chatId: string, did: string, ts: number): Promise<string[]> {
    const present = await this.resolve(chatId, did)
    if (!present) return []
    // Earlier keys also apply at the exact announcement time, because a rotation event is signed
    // with the previous key.
    if (!(Math.floor(ts / 1000) <= keyAnnouncedAtMs(present))) return [present.hotPublicKey]
    const proven = await this.shared('proofs', chatId, did, () => this.provenKeys(chatId, did))
    return [...new Set([present.hotPublicKey, ...proven])]
  }

  invalidate(chatId: string, did?: string): void {
    this.inFlight = new Map()
    if (did === undefined) this.cache.delete(chatId)
    else this.cache.get(chatId)?.delete(did)
  }

  clear(): void {
    this.inFlight = new Map()
    this.cache.clear()
  }

  async preload(chatId: string): Promise<void> {
    const { inFlight } = this
    const seats = await this.introProvider.getIntroductions(chatId)
    if (inFlight !== this.inFlight) return
    for (const seat of seats)
      if (seat.isActive && seat.hotPublicKey) this.remember(chatId, seat.avatarDid, seat)
  }

  stats(): { chats: number; totalKeys: number } {
    const sizes = [...this.cache.values()].map((keys) => keys.size)
    return { chats: sizes.length, totalKeys: sizes.reduce((sum, size) => sum + size, 0) }
  }

  private known(chatId: string, did: string): SenderKey | undefined {
    const keys = this.cache.get(chatId)
    const key = keys?.get(did)
    if (!key || Date.now() - key.cachedAt < MAX_AGE_MS) return key
    keys?.delete(did)
    return undefined
  }

  private async ask(chatId: string, did: string): Promise<SenderKey | null> {
    const { inFlight } = this
    const seat = await this.introProvider.findByDid(chatId, did)
    // The cache was invalidated during the read, so the seat may be stale. Look it up again.
    if (inFlight !== this.inFlight) return this.resolve(chatId, did)
    return seat?.hotPublicKey ? this.remember(chatId, did, seat) : null
  }

  private remember(chatId: string, did: string, seat: IntroductionView): SenderKey {
    const { hotPublicKey, avatarId, hotKeyAt } = seat
    const keys = this.cache.get(chatId) ?? new Map<string, KnownKey>()
    const key = { hotPublicKey, avatarId, ...(hotKeyAt && { hotKeyAt }), cachedAt: Date.now() }
    this.cache.set(chatId, keys.set(did, key))
    return key
  }

  private shared<Result>(
    what: string,
    chatId: string,
    did: string,
    look: () => Promise<Result>,
  ): Promise<Result> {
    const { inFlight } = this
    const name = JSON.stringify([what, chatId, did])
    const running = inFlight.get(name)
    // Safe cast: the map key includes the kind of lookup, which determines the result type.
    if (running) return running as Promise<Result>
    const answer = look().finally(() => inFlight.delete(name))
    inFlight.set(name, answer)
    return answer
  }
}

/**
 * Returns when the key was announced, in milliseconds. Returns NaN if unknown, which makes every
 * comparison false.
 */
export const keyAnnouncedAtMs = ({ hotKeyAt }: SenderKey): number =>
  hotKeyAt ? new Date(hotKeyAt).getTime() : NaN

/** Returns the hot key that a join or a key rotation event introduces. */
export function announcedHotKey({ T, pk, npk }: ProtocolEvent): string | undefined {
  const key = T === 'K' ? npk : pk
  return typeof key === 'string' ? key : undefined
}

async function provenByItself(event: ProtocolEvent, did: string): Promise<string | undefined> {
  const { pk, cpk, cps } = event
  if (!isSelfKeyedEnvelope(event)) return undefined
  if (typeof pk !== 'string' || typeof cpk !== 'string' || typeof cps !== 'string') return undefined
  const isProven = await verifyDidOwnership(did, pk, { coldPublicKey: cpk, signature: cps })
  return isProven ? pk : undefined
}
