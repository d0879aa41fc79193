import type { BlobPeer } from '@/protocol/events/blob-frames'
import { Claim } from './claim'
import type { CandidateHolder, ChunkAssignment } from './deal'
import type { Pace } from './pace'
import { peerKey } from './peers'

interface Respondent {
  did: string
  denied: Set<string>
}

export interface Holder extends BlobPeer {
  /** How many chunks it has promised that are not stored yet. */
  claimed: number
}

/** What one download knows about the peers that answered it: who lacks what, and who sends what. */
export class Holders {
  /** How many requests and beacons have gone out. */
  beaconSeq = 0
  readonly #respondents = new Map<string, Respondent>()
  readonly #claims = new Map<string, Claim>()

  constructor(
    private readonly pending: ReadonlySet<string>,
    private readonly pace: Pick<Pace, 'quietMs'>,
  ) {}

  get claims(): Claim[] {
    return [...this.#claims.values()]
  }

  claimOf(peer: BlobPeer): Claim | undefined {
    return this.#claims.get(peerKey(peer))
  }

  list(): Holder[] {
    const label = ({ did, device = '' }: Holder) => did + device
    return this.claims
      .map(({ holder, chunks }) => ({ ...holder, claimed: chunks.size }))
      .sort((a, b) => label(a).localeCompare(label(b)))
  }

  // ── Replies from holders ──

  noteAnswer(peer: BlobPeer): Respondent {
    const key = peerKey(peer)
    const respondent = this.#respondents.get(key) ?? { did: peer.did, denied: new Set() }
    this.#respondents.set(key, respondent)
    const claim = this.#claims.get(key)
    if (claim) claim.lastAnsweredBeacon = this.beaconSeq
    return respondent
  }

  /** Records a holder's promise, without the chunks that another holder is already sending. */
  noteClaim(peer: BlobPeer, hashes: readonly string[]): Claim {
    const claim = this.claimOf(peer) ?? this.#addClaim(peer)
    const { denied } = this.noteAnswer(peer)
    for (const hash of hashes) denied.delete(hash)
    const taken = this.claimedChunks(claim)
    claim.replace(hashes.filter((hash) => !taken.has(hash)))
    return claim
  }

  noteDenial(peer: BlobPeer, hashes: readonly string[]): void {
    const { denied } = this.noteAnswer(peer)
    for (const hash of hashes) denied.add(hash)
  }

  noteDeal({ need, shares }: ChunkAssignment): void {
    for (const { holder, first, count } of shares) {
      const share = need.slice(first, first + count)
      const taker = this.claimOf(holder)
      for (const claim of this.#claims.values()) if (claim !== taker) claim.withdraw(share)
      taker?.noteDealt(share, this.beaconSeq)
    }
  }

  #addClaim(peer: BlobPeer): Claim {
    const claim = new Claim(peer, this.pending)
    for (const other of this.#claims.values())
      if (other.holder.did === peer.did) claim.inheritSuspicion(other)
    this.#claims.set(peerKey(peer), claim)
    return claim
  }

  hasAnswered(did: string): boolean {
    return [...this.#respondents.values()].some((respondent) => respondent.did === did)
  }

  deniedByEveryone(hash: string): boolean {
    for (const { denied } of this.#respondents.values()) if (!denied.has(hash)) return false
    return this.#respondents.size > 0
  }

  // ── Who can be relied on ──

  /** The chunks that need not be dealt, because a live holder is sending them. */
  claimedChunks(except?: Claim): Set<string> {
    const live = this.claims.filter((claim) => claim !== except && this.#isLive(claim))
    return new Set(live.flatMap(({ chunks }) => [...chunks]))
  }

  isFlowExpected(): boolean {
    const { claims } = this
    return !claims.length || claims.some((claim) => this.#isLive(claim) && claim.hasOutstanding)
  }

  /** The holders that answered one of the last two beacons, in the order in which they are dealt. */
  roster(window: number): CandidateHolder[] {
    const roster = [...this.#claims]
      .filter(([, claim]) => this.#isAnswering(claim))
      .sort(([a], [b]) => (a < b ? -1 : 1))
    const fresh = roster.filter(([, claim]) => this.#isFresh(claim))
    // Fallbacks take turns. Otherwise a liar who sorts first would get the last chunks every time,
    // ahead of an honest holder that was merely late once.
    const fallback = roster
      .filter(([, claim]) => !this.#isFresh(claim))
      .sort(([, a], [, b]) => a.lastDealtBeacon - b.lastDealtBeacon)
    return [...fresh, ...fallback].map(([key, claim]) => ({
      holder: claim.holder,
      room: this.#isLive(claim) ? Math.max(0, window - claim.chunks.size) : window,
      isFresh: this.#isFresh(claim),
      denied: this.#respondents.get(key)?.denied ?? new Set(),
    }))
  }

  #isAnswering(claim: Claim): boolean {
    return claim.lastAnsweredBeacon >= this.beaconSeq - 1
  }

  #isFresh(claim: Claim): boolean {
    return !claim.isSuspect && claim.isOnTime(this.pace.quietMs)
  }

  #isLive(claim: Claim): boolean {
    return this.#isAnswering(claim) && this.#isFresh(claim)
  }
}
