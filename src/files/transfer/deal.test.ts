/*
 * Runs `deal` on ten chunks with a window of 4 and checks who gets which chunks and what stays
 * undealt. Each row overrides only the seat defaults it cares about, and the result is flattened
 * into one string to compare with the row's last column.
 */
import { expect, test } from 'vitest'
import { type CandidateHolder, deal } from './deal'

type Seat = Partial<Omit<CandidateHolder, 'denied'>> & { denied?: string }

// Each letter is a chunk. The expected result lists each holder's share, then the undealt chunks.
test.each<[string, Seat[], string, string]>([
  ['deals in turns up to the window', [{}, {}], '', '0:aceg 1:bdfh ij'],
  ['skips a full window', [{ room: 0 }, { room: 2 }], '', '1:ab cdefghij'],
  ['skips denied chunks', [{ denied: 'abcdefgh' }, {}], '', '0:ij 1:abcd efgh'],
  ['gives a fallback only the overflow', [{}, { isFresh: false }], '', '0:abcd 1:efgh ij'],
  ['puts priority on top of full windows', [{ room: 0 }, { room: 1 }], 'ij', '0:i 1:ja bcdefgh'],
  [
    'gives priority to a fallback only if the others lack it',
    [
      { room: 0, denied: 'j' },
      { room: 0, isFresh: false },
    ],
    'ij',
    '0:i 1:j abcdefgh',
  ],
  ['deals nothing without holders', [], 'j', 'abcdefghij'],
])('dealing chunks among holders: %s', (_, seats, priority, expected) => {
  const roster = seats.map((seat, index) => ({
    holder: { did: `${index}` },
    room: 4,
    isFresh: true,
    ...seat,
    denied: new Set(seat.denied),
  }))
  const { need, shares } = deal('abcdefghij'.split(''), new Set(priority), roster, 4)

  const text = need.join('')
  const dealt = shares.map(({ holder, first, count }) => {
    return `${holder.did}:${text.slice(first, first + count)}`
  })
  // Undealt chunks follow all the shares in `need`, so the summed counts give their offset. In the
  // first row 4 + 4 = 8, which leaves `ij`.
  const undealt = text.slice(shares.reduce((sum, { count }) => sum + count, 0))
  expect([...dealt, undealt].join(' ')).toBe(expected)
})
