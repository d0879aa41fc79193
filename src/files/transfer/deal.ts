import type { BlobPeer, BlobShare } from '@/protocol/events/blob-frames'

export interface CandidateHolder {
  holder: BlobPeer
  /** How many more chunks fit into its window. */
  room: number
  /** False for a holder that is late or has lied. It only gets what the others cannot take. */
  isFresh: boolean
  denied: ReadonlySet<string>
}

export interface ChunkAssignment {
  /** The missing chunks: first those of each holder's share, then those assigned to nobody. */
  need: string[]
  shares: BlobShare[]
}

interface Hand extends CandidateHolder {
  share: string[]
  /** The size at which the share stops growing in the current round. */
  cap: number
}

/**
 * Divides the chunks that nobody is sending among the holders, each chunk to at most one.
 * Prioritized chunks go first, even to a holder whose window is full. `roster` lists the fresh
 * holders before the others.
 */
export function deal(
  open: readonly string[],
  priority: ReadonlySet<string>,
  roster: readonly CandidateHolder[],
  window: number,
): ChunkAssignment {
  const urgent = open.filter((hash) => priority.has(hash))
  const plain = open.filter((hash) => !priority.has(hash))
  const hands = roster
    .filter(({ room }) => room > 0 || urgent.length)
    .map((candidate): Hand => ({ ...candidate, share: [], cap: 0 }))
  dealUrgent(urgent, hands, window)
  dealPlain(plain, hands)

  const dealt: string[] = []
  const shares: BlobShare[] = []
  for (const { holder, share } of hands) {
    if (share.length) shares.push({ holder, first: dealt.length, count: share.length })
    dealt.push(...share)
  }
  return { need: [...new Set([...dealt, ...open])], shares }
}

function dealUrgent(hashes: string[], hands: Hand[], window: number): void {
  const fresh = hands.filter(({ isFresh }) => isFresh)
  const preferred = fresh.length ? fresh : hands
  for (const hand of preferred)
    hand.cap = Math.min(window, Math.ceil(hashes.length / preferred.length))
  const left = dealInTurns(hashes, preferred)
  for (const hand of hands) hand.cap = window
  dealInTurns(left, hands)
}

/** Gives the fresh holders equal parts, then fills the remaining capacity of every holder. */
function dealPlain(hashes: string[], hands: Hand[]): void {
  const limits = hands.map((hand) => ({ hand, limit: hand.share.length + hand.room }))
  const fresh = hands.filter(({ isFresh }) => isFresh)
  for (const hand of fresh)
    hand.cap = hand.share.length + Math.min(Math.ceil(hashes.length / fresh.length), hand.room)
  let left = dealInTurns(hashes, fresh)
  for (const { hand, limit } of limits) {
    hand.cap = limit
    left = dealInTurns(left, [hand])
  }
}

/** Deals round-robin, skipping hands that are full or lack the chunk. Returns what nobody took. */
function dealInTurns(hashes: string[], hands: Hand[]): string[] {
  let turn = hands
  const left: string[] = []
  for (const hash of hashes) {
    const taker = turn.find(({ share, cap, denied }) => share.length < cap && !denied.has(hash))
    if (!taker) {
      left.push(hash)
      continue
    }
    taker.share.push(hash)
    const next = turn.indexOf(taker) + 1
    turn = [...turn.slice(next), ...turn.slice(0, next)]
  }
  return left
}
