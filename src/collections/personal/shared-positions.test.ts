/*
 * Feeds audio records with chosen microsecond times through `apply` and reads the stored position
 * back after each. The store here writes whatever it is handed, so the result rests on which
 * records `apply` lets through.
 */
import { expect, it } from 'vitest'
import { ChatDatabase } from '@/storage/database'
import { AccountRecords } from './account-records'
import { type PositionStore, sharedPlayPositions } from './shared-positions'

it("follows another device's positions although this one's clock is ahead, but no older record", async () => {
  const db = new ChatDatabase()
  const positions: PositionStore = {
    setPublisher: () => {},
    migrateToCollections: async () => 0,
    async applyRemote(kind, fileId, state) {
      await db.mediaPositions.put({ ...state, kind, fileId })
    },
  }
  const things = sharedPlayPositions({ records: new AccountRecords(), positions, db })
  const audio = things.find(({ name }) => name === 'audio')!
  const receive = async (s: number, ts: number) => {
    await audio.apply({
      place: { chat: 'storage', owner: 'anna', name: 'audio' },
      isCaughtUp: true,
      isFirst: false,
      values: [{ key: 'file:song', state: { s, d: 300 }, ts }],
      removals: async () => new Map(),
    })
    return (await db.mediaPositions.get('song'))?.position
  }
  // The other device dates each change just after the last one, until its own clock gets there.
  const ahead = 5_000_000
  expect(await receive(60, ahead)).toBe(60)
  // Both times become 5000 ms once stored, so 65 replaces 60 only because the position differs.
  expect(await receive(65, ahead + 1)).toBe(65)
  // This is 4999 ms against the stored 5000, so 10 is dropped.
  expect(await receive(10, ahead - 1000)).toBe(65)
})
