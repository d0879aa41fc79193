/*
 * Runs MediaPositionStore against one database shared by both tests, with a publisher that
 * collects what would be sent to other devices. The first test leaves its row synced or removed,
 * so the migration in the second does not count it.
 */
import { expect, test } from 'vitest'
import { ChatDatabase } from '@/storage/database'
import { MediaPositionStore, type PublishedPosition } from './media-position-store'

const db = new ChatDatabase()
const updatedAt = new Date(1)

function publishingStore() {
  const store = new MediaPositionStore(db)
  const published: PublishedPosition[] = []
  store.setPublisher((position) => published.push(position))
  return { store, published }
}

// Each case starts from a remote position of 10. At 57 of 60 the end is less than 5 seconds away,
// so 60 is stored and nothing is resumed. At 3 the row is forgotten without publishing, and NaN
// leaves the 10 untouched.
test.each([
  [30, 60, 30, [{ position: 30, duration: 60 }]],
  [57, 60, undefined, [{ position: 60, duration: 60 }]],
  [30, Infinity, 30, [{ position: 30, duration: 0 }]],
  [3, 60, undefined, []],
  [NaN, 60, 10, []],
])('after a save at %d of %d s, resumes at %s', async (position, duration, resumed, sent) => {
  const { store, published } = publishingStore()
  await store.applyRemote('video', 'film', { position: 10, duration: 60, updatedAt })
  await store.save('film', position, duration)
  expect(await store.load('film')).toBe(resumed)
  expect(published).toMatchObject(sent)
})

test('publishes old playback positions once, and applies a remote removal only to the same media kind', async () => {
  const { store, published } = publishingStore()
  const old = { position: 10, duration: 60, updatedAt }
  await db.mediaPositions.bulkPut([
    { ...old, fileId: 'clip' },
    { ...old, fileId: 'memo', kind: 'audio' },
  ])
  const isVoice = async () => true
  // Without a publisher nothing is marked as synced, so the next store still finds both rows.
  expect(await new MediaPositionStore(db).migrateToCollections(isVoice)).toBe(0)
  for (const count of [2, 0]) expect(await store.migrateToCollections(isVoice)).toBe(count)
  expect(published.map(({ kind }) => kind)).toEqual(['video', 'voice'])

  // The clip had no kind and counts as video, so removing a voice position leaves it alone.
  for (const fileId of ['clip', 'memo']) await store.applyRemote('voice', fileId)
  expect([await store.load('clip'), await store.load('memo')]).toEqual([10, undefined])
})
