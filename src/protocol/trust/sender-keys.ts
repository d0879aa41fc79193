import { isSelfKeyedEnvelope } from '../events/envelope'
import { verifyDidOwnership } from '../crypto/did'
import type { IntroductionView, ProtocolEvent, SeatSource } from '../types'

export interface SenderKey {
  hotPublicKey: string
  /** Empty when the event itself proved the key. */
  avatarId: string
  /** When the seat's key was announced. */
  hotKeyAt?: Date | string
}

/** All hot keys that a member has proven in the chat's log, in any order. */
export type ProvenKeySource = (chatId: string, did: string) => Promise<Iterable<string>>

/** Finds the keys that a sender signs with. */
export interface SenderKeyResolver {
  resolve(chatId: string, did: string, event?: ProtocolEvent): Promise<SenderKey | null>
  /** The hot keys that may stand under an event of that time (µs), the present one first. */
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

/** Takes senders' keys from their seats, and earlier ones from the proofs in the chat's log. */
export class JournalSenderKeyResolver implements SenderKeyResolver {
  readonly cache = new Map<string, Map<string, KnownKey>>()
  /** Look-ups under way, shared by all who ask meanwhile. An invalidation begins a new map. */
  private underWay = new Map<string, Promise<unknown>>()

  /**
   * @param introProvider answers closed seats too, so that people who left still have a key
   * @param provenKeys is asked only for events that the present key may be too young for
   */
  constructor(
    readonly introProvider: SeatSource,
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
    // At the same time, too: a key change is signed with the key before it.
    if (!(Math.floor(ts / 1000) <= announcedAt(present))) return [present.hotPublicKey]
    const proven = await this.shared('proofs', chatId, did, () => this.provenKeys(chatId, did))
    return [...new Set([present.hotPublicKey, ...proven])]
  }

  invalidate(chatId: string, did?: string): void {
    this.underWay = new Map()
    if (did === undefined) this.cache.delete(chatId)
    else this.cache.get(chatId)?.delete(did)
  }

  clear(): void {
    this.underWay = new Map()
    this.cache.clear()
  }

  async preload(chatId: string): Promise<void> {
    const { underWay } = this
    const seats = await this.introProvider.getIntroductions(chatId)
    if (underWay !== this.underWay) return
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
    const { underWay } = this
    const seat = await this.introProvider.findByDid(chatId, did)
    // The key may have changed since: this answer helps nobody.
    if (underWay !== this.underWay) return this.resolve(chatId, did)
    return seat?.hotPublicKey ? this.remember(chatId, did, seat) : null
  }

  private remember(chatId: string, did: string, seat: IntroductionView): SenderKey {
    const { hotPublicKey, avatarId, hotKeyAt } = seat
    const keys = this.cache.get(chatId) ?? new Map<string, KnownKey>()
    const key = { hotPublicKey, avatarId, ...(hotKeyAt && { hotKeyAt }), cachedAt: Date.now() }
    this.cache.set(chatId, keys.set(did, key))
    return key
  }

  private shared<Answer>(
    what: string,
    chatId: string,
    did: string,
    look: () => Promise<Answer>,
  ): Promise<Answer> {
    const { underWay } = this
    const name = JSON.stringify([what, chatId, did])
    const running = underWay.get(name)
    // The name begins with what is looked up, so the answer is of that kind.
    if (running) return running as Promise<Answer>
    const answer = look().finally(() => underWay.delete(name))
    underWay.set(name, answer)
    return answer
  }
}

/** In milliseconds; NaN, which no time is before or after, when it is not known. */
export const announcedAt = ({ hotKeyAt }: SenderKey): number =>
  hotKeyAt ? new Date(hotKeyAt).getTime() : NaN

async function provenByItself(event: ProtocolEvent, did: string): Promise<string | undefined> {
  const { pk, cpk, cps } = event
  if (!isSelfKeyedEnvelope(event)) return undefined
  if (typeof pk !== 'string' || typeof cpk !== 'string' || typeof cps !== 'string') return undefined
  const isProven = await verifyDidOwnership(did, pk, { coldPublicKey: cpk, signature: cps })
  return isProven ? pk : undefined
}
