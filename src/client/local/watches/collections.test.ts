/*
 * Tests the collection, collections and playlists watches of the local client against a real chat
 * database and an in-memory collection service. Each `put` stores a collection and then notifies
 * the listeners, which makes the client rebuild the views concerned. Since builds are
 * asynchronous, the tests poll with `until` for the expected delivery and count calls to show that
 * unrelated changes caused none.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { ChatDatabase } from '@/storage/database'
import { seatIdOf } from '@/storage/user/identities'
import { LocalClient } from '../local-client'
import type {
  CollectionChange,
  CollectionInfo,
  CollectionsSource,
  StoredCollectionValue,
} from '../deps'
import { until } from '@test/support/until'

const db = new ChatDatabase()
/**
 * The first test expects this object to reach the view unchanged.
 */
const DESCRIPTION = { r: 'l', h: 0, p: 30, w: 'm', ot: ['file'], sk: 'order' }

/** An in-memory fake of the collection service. */
class Collections {
  /** Keyed by chat, owner and name, joined with spaces. */
  readonly all = new Map<string, CollectionInfo & { values: StoredCollectionValue[] }>()
  /**
   * Open to the tests, so that they can check that stopping a watch removes its listener.
   */
  readonly listeners = new Set<(change?: CollectionChange) => void>()
  /**
   * Read on each call of `ready()`, so a test can switch it while a client is watching.
   */
  isReady = true

  /**
   * Replaces the whole collection at a place such as `c boris x.pl.1`, which is split into chat c,
   * owner boris and name x.pl.1. Fields missing from a value get defaults. The collection is
   * stored before the notice goes out, so a listener that reads at once finds it.
   */
  put(place: string, values: Partial<StoredCollectionValue>[] = [], title = 'Songs'): void {
    const whole = values.map((value) => ({ key: 'k', state: {}, ts: 1, author: 'anna', ...value }))
    this.all.set(place, { exists: true, title, description: DESCRIPTION, values: whole })
    const [chatId, owner, name] = place.split(' ') as [string, string, string]
    this.emit({ chatId, owner, name })
  }

  places = () => [...this.all.keys()].map((place) => place.split(' ') as [string, string, string])

  /**
   * Without a change, the notice says that anything may have changed.
   */
  emit(change?: CollectionChange): void {
    for (const listener of this.listeners) listener(change)
  }

  /**
   * Each access creates a new source and service over the same data. A test that spies on the
   * service must therefore hold on to one source.
   */
  get source(): CollectionsSource {
    const at = (...place: string[]) => this.all.get(place.join(' '))
    return {
      db,
      service: {
        // A place that was never put is reported as not existing, not as an error.
        collection: async (...place) => at(...place) ?? { exists: false },
        collectionsIn: async (chat) =>
          this.places().flatMap(([where, owner, name]) => (where === chat ? [[owner, name]] : [])),
        allCollections: async () => this.places(),
        // Only anna may write, which gives the views both outcomes to show.
        mayWrite: async (_, owner) => owner === 'anna',
        values: async (...place) => at(...place)?.values ?? [],
      },
      ready: () => this.isReady,
      onChanged: (listener) => {
        this.listeners.add(listener)
        return () => void this.listeners.delete(listener)
      },
    }
  }
}

let collections: Collections
beforeEach(async () => {
  collections = new Collections()
  await Promise.all([db.chats.clear(), db.chatIntroductions.clear(), db.localUsers.clear()])
  // The same person has a different name in each chat, because names belong to seats.
  const seat = (chatId: string, avatarName: string) => ({
    id: seatIdOf(chatId, 'anna', 0),
    chatId,
    avatarDid: 'anna',
    avatarName,
  })
  await db.chatIntroductions.bulkPut([seat('c', 'Anna'), seat('d', 'A.')] as never[])
  // Chat d has no name, so its id is expected as the title. Chat e has been left, so its playlist
  // must not appear.
  await db.chats.bulkPut([
    { id: 'c', name: 'Tea' },
    { id: 'd', name: '' },
    { id: 'e', name: 'Gone', participation: { state: 'departed' } },
  ] as never[])
})

/**
 * Gives undefined before the first delivery, so an assertion inside `until` fails and is tried
 * again.
 */
const last = (heard: ReturnType<typeof vi.fn>): unknown => heard.mock.lastCall?.[0]

test("watches a chat's collections and one collection's values, ignoring unrelated changes", async () => {
  // Boris is put before Anna, and key b before a below, so the expected order proves that the
  // views sort.
  collections.put('c boris x.pl.1')
  collections.put('c anna pins', [{ key: 'b' }, { key: 'a', pointer: { y: 'file', i: 'f' } }])
  collections.isReady = false
  const client = new LocalClient({ collections: collections.source })
  const [all, one] = [vi.fn(), vi.fn()]
  const stopAll = client.watch('collections', { chat: 'c' }, all)
  client.watch('collection', { chat: 'c', owner: 'anna', name: 'pins' }, one)
  // Leaves time for a build that should not happen while the source is not ready.
  await sleep(20)
  expect(all).not.toHaveBeenCalled()

  collections.isReady = true
  // A notice without fields concerns both watches, so both make their first build.
  collections.emit()
  const facts = { exists: true, title: 'Songs', description: DESCRIPTION }
  await until(() =>
    expect(last(all)).toEqual({
      chatId: 'c',
      collections: [
        { owner: { id: 'anna', name: 'Anna' }, name: 'pins', mayWrite: true, ...facts },
        { owner: { id: 'boris', name: '' }, name: 'x.pl.1', mayWrite: false, ...facts },
      ],
    }),
  )
  await until(() =>
    expect(last(one)).toMatchObject({
      owner: 'anna',
      values: [
        { key: 'a', pointer: { i: 'f' }, author: { id: 'anna', name: 'Anna' } },
        { key: 'b', ts: 1 },
      ],
    }),
  )

  // These two differ from the watched collection in the chat or the name alone, so `one` must stay
  // at a single call.
  collections.put('d anna pins')
  collections.put('c anna x.pl.2')
  await until(() => expect(last(all)).toMatchObject({ collections: { length: 3 } }))
  expect(one).toHaveBeenCalledTimes(1)
  stopAll()
  collections.put('c anna x.pl.3')
  // Waiting for this second call of `one` also gives the stopped watch time to deliver wrongly.
  // Chat c now has four collections, but `all` must still show three.
  collections.put('c anna pins')
  await until(() => expect(one).toHaveBeenCalledTimes(2))
  expect(last(all)).toMatchObject({ collections: { length: 3 } })
})

test('updates the playlists view when a chat is renamed or left, but not on unrelated changes', async () => {
  // Makes d the user's sync chat, and the playlist in it is expected to be marked as personal.
  await db.localUsers.put({ id: 'u', syncChatId: 'd' } as never)
  await db.fileMetadata.put({ id: 'f1', chatId: 'c', coverFileId: 'cover' } as never)
  const place = { chatId: 'c', owner: 'anna', name: 'x.pl.1' }
  // The record says 7 and the declaration says 9; the expected `updatedAt` is the later one, 9.
  await db.collectionRecords.put({ ...place, id: 'r', ts: 7 } as never)
  await db.collectionDeclarations.put({ ...place, id: 'd', declaration: { sat: 9 } } as never)
  // Its owner dates it into the future, where it would stay above all others.
  await db.collectionRecords.put({ ...place, id: 'lie', ts: Number.MAX_SAFE_INTEGER } as never)
  // The second value sorts first by its `o`, so f1 is the expected first track and supplies the
  // cover.
  collections.put('c anna x.pl.1', [
    { key: 'file:f2', state: { o: 'b' } },
    { key: 'k', pointer: { y: 'file', i: 'f1' }, state: { o: 'a' } },
  ])
  // Of these three only the first is expected: the second is not named as a playlist and the third
  // is in the departed chat.
  for (const other of ['d anna x.pl.2', 'c anna x.sel.1', 'e anna x.pl.3']) collections.put(other)
  // Its title and tracks are from before the user joined.
  collections.put('c anna x.pl.4', [], '')

  const heard = vi.fn()
  const client = new LocalClient({ collections: collections.source })
  const stop = client.watch('playlists', {}, heard)
  const first = {
    chat: 'c',
    chatTitle: 'Tea',
    owner: { id: 'anna', name: 'Anna' },
    name: 'x.pl.1',
    title: 'Songs',
    tracks: 2,
    updatedAt: 9,
    mayWrite: true,
    firstTrack: 'f1',
    cover: 'cover',
  }
  const second = { chat: 'd', chatTitle: 'd', name: 'x.pl.2', personal: true, updatedAt: 0 }
  await until(() => expect(heard).toHaveBeenCalled())
  expect(last(heard)).toMatchObject({ playlists: [first, second] })
  // The match above tolerates extra fields. This compares the first playlist as a whole, so an
  // unexpected `personal` would fail.
  expect(last(heard)).toHaveProperty('playlists.0', first)

  // A new message changes the chat row, but must not rebuild the playlists.
  const calls = heard.mock.calls.length
  collections.put('c anna x.sel.1')
  await db.chats.update('c', { lastMessageId: 'm' })
  // This is the one change of the three that concerns the view, hence exactly one more call below.
  await db.chats.update('d', { participation: { state: 'leaving' } })
  await until(() => expect(last(heard)).toMatchObject({ playlists: [first] }))
  expect(heard).toHaveBeenCalledTimes(calls + 1)
  await db.chats.update('c', { name: 'Coffee' })
  await until(() => expect(last(heard)).toMatchObject({ playlists: [{ chatTitle: 'Coffee' }] }))
  stop()
  expect(collections.listeners.size).toBe(0)
})

test('a flood of changes rebuilds the playlists once at a time', async () => {
  collections.put('c anna x.pl.1')
  const { source } = collections
  // Comes from a separate access to `source`, so it is not affected by the spy and the mock can
  // delegate to it.
  const { service } = collections.source
  let finish = () => {}
  const late = new Promise<void>((resolve) => (finish = resolve))
  // Holds up just the first call; later ones reach the fake service directly.
  const asked = vi.spyOn(source.service, 'allCollections').mockImplementationOnce(async () => {
    await late
    return service.allCollections()
  })
  const heard = vi.fn()
  const stop = new LocalClient({ collections: source }).watch('playlists', {}, heard)
  await until(() => expect(asked).toHaveBeenCalled())
  // Adds 18 playlists to the first one while the first build is still waiting, which makes the 19
  // expected at the end.
  for (let list = 2; list < 20; list++) collections.put(`c anna x.pl.${list}`)
  await sleep(400)
  // No second build may start beside the unfinished one, however many changes arrive.
  expect(asked).toHaveBeenCalledTimes(1)
  finish()
  await until(() => expect(asked).toHaveBeenCalledTimes(2))
  await until(() => expect(last(heard)).toMatchObject({ playlists: { length: 19 } }))
  stop()
})
