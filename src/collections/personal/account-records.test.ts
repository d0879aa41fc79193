/*
 * Checks how account records queue, store and apply what belongs to an account, with stub
 * collections in place of an engine or a node. The helper returns the records together with a way
 * to connect them, to switch the account and to list what was stored. Connecting is a step of its
 * own, so a test can write before any account is known. Expectations wrapped in `until` cover work
 * that a switch of account starts but does not hand back as a promise.
 */
import { expect, it, vi } from 'vitest'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import {
  type AccountCollections,
  AccountRecords,
  type AccountSnapshot,
  type SharedAccount,
} from './account-records'
import { sharedContacts } from './shared-contacts'

/** Records that are connected to empty collections, and the account that they follow. */
function connected(collections: Partial<AccountCollections> = {}) {
  const records = new AccountRecords()
  const store = vi.fn<AccountCollections['store']>(async () => {})
  let listener: (account: SharedAccount) => void = () => {}
  const connect = () =>
    records.connect(
      {
        watch(_, changed) {
          // Reports at once that the collection can be read, so a follower gets a first snapshot,
          // here an empty one, without any write.
          changed()
          return () => {}
        },
        watchRemovals: () => () => {},
        value: async () => undefined,
        values: async () => [],
        removals: async () => new Map(),
        canWrite: async () => true,
        store,
        ...collections,
      },
      (follow) => {
        listener = follow
        return () => {}
      },
    )
  // Needs `connect` first, since the listener does nothing before that. Naming the same owner
  // twice in a row has no effect: `AccountRecords` ignores an account that has not changed.
  const use = (owner: string) =>
    listener({ target: { chat: 'storage', owner }, syncing: true, isCaughtUp: true })
  // A removal shows up as undefined in the third place, because it is stored without a body.
  const written = () => store.mock.calls.map(([{ owner }, key, body]) => [owner, key, body?.s])
  return { records, connect, use, written }
}

const body = (v: number) => ({ t: { y: 'account', i: '' }, s: { v } })

it('keeps the last write for each key until the account and its keys are there', async () => {
  let isOpen = false
  const { records, connect, use, written } = connected({ canWrite: async () => isOpen })
  await records.write('settings', 'a', body(1))
  await records.write('settings', 'a', body(2))
  connect()
  // Moves the write that waited without an owner into anna's queue. It stays there while
  // `canWrite` answers false.
  use('anna')
  await records.write('settings', 'b', body(3))
  expect(written()).toEqual([])
  isOpen = true
  // This write's flush takes the whole queue, so 'a' goes out too, without the retry timer. The
  // removal replaces the queued value 3 of 'b', which is never stored.
  await records.write('settings', 'b', undefined)
  expect(written()).toEqual([
    ['anna', 'a', { v: 2 }],
    ['anna', 'b', undefined],
  ])
})

it('drops a refused write and goes on, but rejects one that had to be made at once', async () => {
  const stored: string[] = []
  const { records, connect, use } = connected({
    async store(_, key) {
      if (key === 'bad') throw new Error('bad_record')
      stored.push(key)
    },
  })
  connect()
  use('anna')
  // Not awaited, so both writes can wait in one queue, the refused one ahead. As `canWrite` still
  // answers true after the error, the flush drops that write and carries on.
  void records.write('settings', 'bad', body(1))
  await records.write('settings', 'good', body(1))
  expect(stored).toEqual(['good'])
  await expect(records.write('hotkeys', 'bad', body(1), { now: true })).rejects.toThrow('bad')
})

it('names the identity whose records arrived, and writes for it, after the user has switched', async () => {
  const { records, connect, use, written } = connected()
  const applied: string[] = []
  const thing = sharedContacts(records, {
    setWriter() {},
    async applyRemoteContacts(_, { owner, write }) {
      // Switches the account in the middle of applying, so the write that follows must go by the
      // snapshot's owner and not by the current one.
      use('work')
      applied.push(owner)
      write('did:boris', null)
    },
  })
  connect()
  use('anna')
  const snapshots: AccountSnapshot[] = []
  const stop = records.watch({ name: 'contacts', apply: (snapshot) => snapshots.push(snapshot) })
  await until(() => expect(snapshots).toHaveLength(1))
  stop()
  await thing.apply(snapshots[0]!)
  expect(applied).toEqual(['anna'])
  // A flush takes only the current identity's queue, so the removal waits under anna while work is
  // in use.
  expect(written()).toEqual([])
  use('anna')
  await until(() => expect(written()).toEqual([['anna', 'contact:did:boris', undefined]]))
})

it('is in step with a collection once everything that follows it has applied it', async () => {
  const { records, connect, use } = connected()
  const finish: (() => void)[] = []
  records.watch({ name: 'settings', apply() {} })
  // Stays unfinished until the test calls the stored function, which holds back the whole name, as
  // `isInStep` asks for every follower of it.
  records.watch({ name: 'settings', apply: () => new Promise<void>((done) => finish.push(done)) })
  connect()
  use('anna')
  await until(() => expect(finish).toHaveLength(1))
  await sleep()
  expect(records.isInStep('settings')).toBe(false)
  finish[0]!()
  await until(() => expect(records.isInStep('settings')).toBe(true))
  // A change of account resets each follower before the listener returns, so the next line need
  // not wait.
  use('work')
  expect(records.isInStep('settings')).toBe(false)
})
