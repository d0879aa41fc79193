/*
 * Checks that removals are inferred by comparing snapshots of the same storage chat, and that a
 * record that comes back no longer counts as removed.
 */
import { expect, it } from 'vitest'
import { SeenRemovals } from './seen-removals'

it('takes only records that the same storage chat listed before for removed', () => {
  const seen = new SeenRemovals()
  const [old, other] = ['old', 'new'].map((chat) => ({ chat, owner: 'anna' }))
  // Ten minutes ahead in microseconds, so the removal must be dated one past the write, not by the
  // local clock.
  const ahead = Date.now() * 1000 + 600_000_000
  const record = (key: string) => ({ key, state: {}, ts: ahead })
  seen.take(old!, 'contacts', [record('boris'), record('vera')])
  seen.take(other!, 'contacts', [])
  expect([seen.of(old!, 'contacts').size, seen.of(other!, 'contacts').size]).toEqual([0, 0])
  seen.take(old!, 'contacts', [record('vera')])
  expect(seen.of(old!, 'contacts')).toEqual(new Map([['boris', ahead + 1]]))
  seen.take(old!, 'contacts', [record('boris')])
  expect([...seen.of(old!, 'contacts').keys()]).toEqual(['vera'])
})
