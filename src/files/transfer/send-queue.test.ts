/*
 * Replays a requester's beacons against a `SendQueue` that has already sent three of its six
 * chunks, and checks which chunks stay queued and which count as in flight.
 */
import { expect, test } from 'vitest'
import { SendQueue } from './send-queue'

type Beacon = [need: string, share?: string, elsewhere?: string]

// Each letter is a chunk. The holder was dealt a to f, and has sent a, b and c.
test.each<[string, Beacon[], string, string]>([
  ['keeps what may be on its way', [['abcdef']], 'def', 'abc'],
  ['forgets what has arrived or is not needed', [['cdf']], 'df', 'c'],
  ['resends first what a later chunk overtook', [['defab']], 'abdef', ''],
  ['gives up what went to another holder', [['aebcdf', '', 'ae']], 'df', 'bc'],
  ['follows the order of the beacon', [['gfabcde', 'g']], 'gfde', 'abc'],
  ['ignores the first repeat of a sent chunk', [['cdef', 'c']], 'def', 'c'],
  [
    'resends a chunk on its second repeat',
    [
      ['cdef', 'c'],
      ['cdef', 'c'],
    ],
    'cdef',
    '',
  ],
])('ordering a holder’s chunks to send: %s', (_, beacons, queued, inFlight) => {
  const queue = new SendQueue()
  // A `Set` built from a string holds its letters, and one built from `undefined` is empty.
  const update = ([need, share = '', elsewhere]: Beacon) =>
    queue.update({ need: need.split(''), share: share.split(''), elsewhere: new Set(elsewhere) })
  update(['abcdef', 'abcdef'])
  expect([queue.take(), queue.take(), queue.take()]).toEqual(['a', 'b', 'c'])

  beacons.forEach(update)

  // `claim` lists queued chunks before sent ones. With `defab`, c has arrived, so a and b are lost
  // and go first: `abdef`.
  expect(queue.claim.join('')).toBe(queued + inFlight)
  expect(queue.size).toBe(queued.length)
})
