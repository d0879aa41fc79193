/*
 * Checks the roster cache at three levels: loading seats from a database, notifying listeners and
 * reactive versions, and following participant events on a simulated device. The first two groups
 * build seats by hand or touch the cache directly. The last one passes signed-up authors' events
 * through a device and finally compares the live roster with one read afresh from the same
 * database.
 */
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { computed } from 'vue'
import { Author, ChatDevice, dateAt } from '@test/support/chat/chat'
import { opaqueId } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import { EventStore } from '../event-store'
import { AvatarPictures } from './pictures'
import { MembershipCache } from './membership-cache'
import type { Seat } from '../membership/seats'

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

const seat = (chatId: string, avatarDid: string, more: Partial<Seat> = {}): Seat => ({
  id: `${chatId}-${avatarDid}`,
  chatId,
  avatarId: `avatar of ${avatarDid}`,
  avatarDid,
  avatarName: avatarDid,
  hotPublicKey: 'key',
  isActive: true,
  introducedAt: dateAt(1),
  ...more,
})

/**
 * Each call opens a database under a new random name, so tests do not see each other's seats.
 */
async function databaseWith(...seats: Seat[]): Promise<ChatDatabase> {
  const db = new ChatDatabase(opaqueId())
  await db.chatIntroductions.bulkAdd(seats)
  return db
}

const newCache = () => new MembershipCache(new EventStore(), new AvatarPictures())

describe('loading rosters', () => {
  it('gives the full roster to every caller during a load', async () => {
    const db = await databaseWith(seat('tea', 'anna'), seat('tea', 'boris'), seat('work', 'anna'))
    const cache = newCache()
    const rosters = await Promise.all([
      cache.loadFromDB('tea', db),
      cache.loadFromDB('tea', db),
      cache.ensureLoaded('tea', db),
    ])
    // All three calls start before the first read ends, so they share one load. None may receive a
    // roster that is still empty.
    expect(rosters.map((roster) => roster.activeCount())).toEqual([2, 2, 2])

    // Only "work" is left to load, since "tea" is already loaded. The second call finds nothing to
    // do and returns 0.
    expect(await cache.warmAll(db)).toBe(1)
    expect(cache.keys()).toEqual(['tea', 'work'])
    expect(await cache.warmAll(db)).toBe(0)
  })

  it('merges seats written elsewhere, and reloads a roster marked stale', async () => {
    const db = await databaseWith(seat('tea', 'anna'))
    const cache = newCache()
    await cache.loadFromDB('tea', db)
    const boris = seat('tea', 'boris')
    // The second merge must leave the roster's active and former lists as the same array objects,
    // because `mergeSeats` compares them by identity.
    expect([cache.mergeSeats('tea', [boris]), cache.mergeSeats('tea', [boris])]).toEqual([
      true,
      false,
    ])

    await db.chatIntroductions.bulkAdd([boris, seat('tea', 'vera')])
    // Vera is only in the database so far. The roster is loaded and not stale, so it is returned
    // without a read and still has two members. After `markAllStale` the generation differs, and
    // the next read finds all three.
    expect((await cache.ensureLoaded('tea', db)).activeCount()).toBe(2)
    cache.markAllStale()
    expect((await cache.ensureLoaded('tea', db)).activeCount()).toBe(3)
  })

  it('retries after a failed load', async () => {
    const db = await databaseWith(seat('tea', 'anna'))
    const cache = newCache()
    cache.setDatabase(db)
    db.closeIntentionally()
    // No database is passed here, so the one from `setDatabase` is used. The failed load must also
    // leave the table of running loads, or the later call would get the same rejected promise
    // again.
    await expect(cache.ensureLoaded('tea')).rejects.toThrow('closed')
    expect(cache.isLoaded('tea')).toBe(false)
    await db.open()
    expect((await cache.ensureLoaded('tea')).has('anna')).toBe(true)
  })

  it('finds members by DID or avatar id', async () => {
    const db = await databaseWith(
      seat('tea', 'anna', { avatarImage: 'bytes' }),
      seat('tea', 'boris', { isActive: false, avatarImageFile: 'file' }),
    )
    const pictures = new AvatarPictures()
    const avatarPicture = vi.spyOn(pictures, 'avatarPicture').mockReturnValue('from a file')
    const cache = new MembershipCache(new EventStore(), pictures)
    await cache.loadFromDB('tea', db)
    const answers = (chatId: string, id: string) => [
      cache.resolveName(chatId, id),
      cache.isFormerMember(chatId, id),
      cache.resolveImage(chatId, id),
    ]
    // Each member is looked up first by DID and then by avatar id. Anna's stored image is returned
    // as it is, while Boris has only a file and gets the picture from the mocked method.
    for (const prefix of ['', 'avatar of ']) {
      expect(answers('tea', `${prefix}anna`)).toEqual(['anna', false, 'bytes'])
      expect(answers('tea', `${prefix}boris`)).toEqual(['boris', true, 'from a file'])
    }
    expect(avatarPicture).toHaveBeenCalledWith('tea', 'file')
    // An unknown person is not a former member: that takes a seat that is explicitly inactive. The
    // chat "work" has no roster at all and gives the same answers.
    expect(answers('tea', 'clara')).toEqual([undefined, false, undefined])
    expect(answers('work', 'anna')).toEqual([undefined, false, undefined])
  })
})

describe('change notifications', () => {
  it("passes the chat id to listeners, and bumps the chat's version and the global one", () => {
    const cache = newCache()
    const heard: unknown[] = []
    vi.spyOn(console, 'error').mockReturnValue()
    // The throwing listener is registered first, so the calls recorded by the second one also show
    // that an error does not stop the rest.
    cache.onChanged(() => {
      throw new Error('a listener of poor quality')
    })
    const stop = cache.onChanged((chatId) => heard.push(chatId))
    // A computed value caches its result, so a new version shows up below only if the change
    // really triggers the refs that were read here.
    const drawn = computed(() => [cache.version(), cache.versionOf('tea'), cache.versionOf('work')])
    const moved = (change: () => void) => {
      const before = drawn.value
      change()
      return drawn.value.map((version, index) => version > before[index]!)
    }

    // The three flags stand for the global version, "tea" and "work". Touching one chat leaves the
    // other alone, and touching without an id moves both.
    expect(moved(() => cache.touch('tea'))).toEqual([true, true, false])
    expect(moved(() => cache.touch())).toEqual([true, true, true])
    expect(moved(() => cache.touch('work'))).toEqual([true, false, true])
    cache.getOrCreate('tea')
    // Deleting notifies only if there was a roster, which is why one is created first. The second
    // deletion adds nothing to `heard`.
    expect(moved(() => cache.delete('tea'))).toEqual([true, true, false])
    expect(cache.delete('tea')).toBe(false)
    stop()
    cache.touch()
    expect(heard).toEqual(['tea', undefined, 'work', 'tea'])
  })
})

describe('participant events', () => {
  let anna: Author
  let boris: Author
  let clara: Author
  beforeAll(async () => {
    anna = await Author.named('Anna')
    boris = await Author.named('Boris')
    clara = await Author.named('Clara')
  })

  it('update the roster immediately', async () => {
    const device = new ChatDevice()
    const { chatId, genesis } = await anna.found()
    await device.open(chatId)
    await device.takeAll([
      genesis,
      await anna.join(chatId, 1),
      await boris.join(chatId, 2, { inviteToken: await anna.token(chatId) }),
      await clara.join(chatId, 3, { inviteToken: await anna.token(chatId) }),
    ])
    // Later events change this same roster object, so it is fetched only once.
    const roster = device.state.membershipCache.get(chatId)!
    const memberOf = ({ did }: Author) => roster.get(did)
    expect(roster.getCreator()).toBe(anna.did)
    expect(roster.activeCount()).toBe(3)

    await device.take(await anna.invite(chatId, 4, boris, { role: 'mod' }))
    expect(memberOf(boris)?.roles).toEqual(['mod'])
    // Clara's invite for somebody who is already a member must neither rename him nor touch the
    // role that Anna gave him.
    await device.take(await clara.invite(chatId, 5, boris, { name: 'Mallory' }))
    expect(memberOf(boris)).toMatchObject({ roles: ['mod'], name: 'Boris', isActive: true })
    await device.take(await boris.changeKey(chatId, 6))
    expect(memberOf(boris)?.hotPublicKey).toBe(boris.hot.publicKey)

    await device.take(await clara.leave(chatId, 7))
    await device.take(await anna.remove(chatId, 8, boris))
    expect(roster.getFormer()).toMatchObject([
      { did: boris.did, leftAt: dateAt(8), leftReason: 'removed', removedBy: anna.did },
      { did: clara.did, leftAt: dateAt(7), leftReason: 'left' },
    ])
    const inviteToken = await anna.token(chatId)
    // Both attempts to return use the same token. The unbound join does not undo the removal, but
    // the bound one does, and it also sets a new joining time.
    await device.take(await boris.join(chatId, 9, { bound: false, inviteToken }))
    expect(memberOf(boris)?.isActive).toBe(false)
    await device.take(await boris.join(chatId, 10, { inviteToken }))
    expect(memberOf(boris)).toMatchObject({ isActive: true, joinedAt: dateAt(10) })

    // This cache has its own event store and has heard no events, so its roster comes from the
    // stored seats alone. Boris is expected last, because he came back at 10, after Clara's join
    // at 3.
    const fresh = await newCache().loadFromDB(chatId, device.db)
    expect(fresh.getAll().map(({ did, isActive, roles }) => [did, isActive, roles])).toEqual(
      [anna, clara, boris].map(memberOf).map((each) => [each?.did, each?.isActive, each?.roles]),
    )
  })
})
