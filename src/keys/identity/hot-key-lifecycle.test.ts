/*
 * Exercises start-up repair of the current hot key, import of keys from another device, following
 * the key named in the avatar's seats, and clearing local key tables. A fresh person with her own
 * database is built before each test, and the tests reach a state by editing her rows directly.
 * The seat tests also watch her pending set, which a follow run recomputes before it decides
 * whether to switch.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { Person } from '@test/support/person'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import { generateColdKeyPair, generateHotKeyPair } from '../crypto/did-crypto'
import {
  adoptHotKeys,
  openHotKeyForAccount,
  privateKeyMatches,
  sealHotKeyForAccount,
} from './hot-key-handoff'
import {
  ensureHotKey,
  followSeatHotKey,
  purgeWindowKeysOnNode,
  seatHotKeyPending,
} from './hot-key-lifecycle'
import type { HotKeyRow } from '../rows'
import { putHotKey } from '../sealed/sealed-keys'

let anna: Person
beforeEach(async () => {
  anna = await Person.named('anna')
  // These mocks also record calls, which the last purge test relies on when it checks that nothing
  // was logged.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(async () => {
  vi.restoreAllMocks()
  await anna.db.delete()
})

/** Stores another hot key for Anna without making it current. */
async function spareKey(row: Partial<HotKeyRow> = {}): Promise<HotKeyRow> {
  const made = { ...(await generateHotKeyPair(anna.avatar.id)), ...row }
  return putHotKey(anna.db, made, anna.store)
}

const currentId = async () => (await anna.db.avatars.get(anna.avatar.id))?.currentHotKeyId

describe('ensureHotKey', () => {
  const ensure = () => ensureHotKey(anna.db, anna.avatar.id, anna.store)

  it('generates the first key only once for concurrent callers', async () => {
    await anna.db.hotKeys.clear()
    // No rows and an empty reference together are the one state in which a key is generated;
    // either one alone makes the call throw.
    await anna.db.avatars.update(anna.avatar.id, { currentHotKeyId: '' })
    const [one, other] = await Promise.all([ensure(), ensure()])
    // Identity matters here: both callers share one run. Separate runs could each find no key and
    // generate their own.
    expect(other).toBe(one)
    expect(await anna.db.hotKeys.toArray()).toEqual([one])
    expect(one.privateKey).toBeUndefined()
    // This later call reads the row from the database again, so it is compared by value.
    expect(await ensure()).toEqual(one)
  })

  it('repairs a broken key reference, preferring an announced key to the newest valid one', async () => {
    await anna.db.hotKeys.clear()
    const announced = await spareKey({ createdAt: new Date(1000) })
    const newest = await spareKey({ createdAt: new Date(3000) })
    // This key has the latest creation time but expired five seconds after the epoch, so it is
    // dropped before sorting. Otherwise 4000 would beat 3000.
    await spareKey({ createdAt: new Date(4000), validUntil: new Date(5000) })

    expect((await ensure()).id).toBe(newest.id)
    await anna.seat('chat', anna, { hotPublicKey: announced.publicKey })
    // The first repair made the newest key current. Without breaking the reference again, the next
    // call would return that key at once and never look at the seats.
    await anna.db.avatars.update(anna.avatar.id, { currentHotKeyId: 'gone' })
    expect((await ensure()).id).toBe(announced.id)
    expect(await currentId()).toBe(announced.id)
  })

  it('throws instead of generating a replacement for a lost key', async () => {
    await anna.db.hotKeys.clear()
    await expect(ensure()).rejects.toThrow('Горячий ключ аватара потерян')
    // A zero date is still a truthy object, so it counts as an expiry in the past, not as a
    // missing one.
    await spareKey({ validUntil: new Date(0) })
    // With the reference empty, the one remaining row alone must prevent generation.
    await anna.db.avatars.update(anna.avatar.id, { currentHotKeyId: '' })
    await expect(ensure()).rejects.toThrow('записей 1, ссылка пуста')
    expect(await anna.db.hotKeys.count()).toBe(1)
  })
})

describe('importing a hot key from another device', () => {
  // The public key is passed separately from the private one so that a test can build an entry
  // whose halves do not match.
  const entryOf = async (publicKey: string, privateKey: string) => {
    const { publicKey: cold } = (await anna.db.coldKeys.get(anna.avatar.coldKeyId))!
    return { pk: publicKey, wk: await sealHotKeyForAccount(privateKey, cold), at: 5000 }
  }

  it('imports a key only if it decrypts and matches its public key', async () => {
    const [key, other] = await Promise.all([
      generateHotKeyPair(anna.avatar.id),
      generateHotKeyPair(anna.avatar.id),
    ])
    // In order: a mismatched pair, an entry that cannot be opened, a good one and its duplicate.
    // The first two are refused, and the duplicate counts as neither adopted nor refused.
    const entries = [
      await entryOf(other.publicKey, key.privateKey),
      { pk: 'damaged', wk: 'AAAA', at: 1 },
      await entryOf(key.publicKey, key.privateKey),
      await entryOf(key.publicKey, key.privateKey),
    ]
    const adoption = await adoptHotKeys(anna.keyDependencies, anna.avatar, entries)
    expect(adoption).toEqual({ adopted: 1, refused: 2 })
    const row = (await anna.db.hotKeys.toArray()).find(
      ({ publicKey }) => publicKey === key.publicKey,
    )
    expect(row).toMatchObject({ createdAt: new Date(5000), validFrom: new Date(5000) })
    expect(row?.privateKey).toBeUndefined()
    // Importing only stores the key. Switching to it is left to followSeatHotKey.
    expect(await currentId()).toBe(anna.avatar.currentHotKeyId)
    expect(await privateKeyMatches(key.privateKey, key.publicKey)).toBe(true)
  })

  it('rejects a wrapped key that is too short', async () => {
    const open = (length: number) =>
      openHotKeyForAccount(anna.avatar.id, uint8ArrayToBase64(new Uint8Array(length)), anna.cold)
    // The boundary is exact: 92 bytes fail the length check, while 93 pass it and fail later with
    // a different message.
    await expect(open(92)).rejects.toThrow('обёртка hot-ключа короче возможной')
    await expect(open(93)).rejects.not.toThrow('обёртка')
  })
})

describe('followSeatHotKey', () => {
  const follow = (onSwitched = vi.fn()) =>
    followSeatHotKey({ ...anna.keyDependencies, onSwitched }, anna.avatar)

  it('switches to the most recently announced key, and marks the chat pending while that key is missing', async () => {
    const own = await anna.hotPublicKey()
    expect(await follow()).toBe('no-seat')
    await anna.seat('tea', anna, { hotPublicKey: own })
    expect(await follow()).toBe('current')

    const changed = vi.fn()
    const stop = anna.pending.onChanged(changed)
    const next = await generateHotKeyPair(anna.avatar.id)
    // An inactive seat counts only if its key was announced no earlier than the current key was
    // created, so the time is set one second ahead.
    const hotKeyAt = new Date(Date.now() + 1000)
    await anna.seat('tea', anna, { hotPublicKey: next.publicKey, hotKeyAt, isActive: false })
    await anna.seat('work', anna, { hotPublicKey: own })
    expect(await follow()).toBe('pending')
    // The work seat still names a key stored here, so only the other chat has to wait.
    expect([anna.pending.has('tea'), anna.pending.has('work')]).toEqual([true, false])
    expect(await seatHotKeyPending(anna.db, anna.avatar.id, anna.did, 'tea')).toBe(true)

    await putHotKey(anna.db, next, anna.store)
    const switched = vi.fn()
    expect(await follow(switched)).toBe('switched')
    expect(switched).toHaveBeenCalledWith(anna.avatar.id, next.publicKey)
    expect(anna.pending.has('tea')).toBe(false)
    expect(await currentId()).toBe(next.id)
    // The avatar object from the setup still holds the old id, so this looks up the previous key,
    // which the switch must expire.
    expect((await anna.db.hotKeys.get(anna.avatar.currentHotKeyId))?.validUntil).toBeTruthy()
    // One change added the chat and one removed it. Runs that leave the set as it was notify
    // nobody.
    expect(changed).toHaveBeenCalledTimes(2)
    stop()
  })

  it('ignores the old key in a chat that was left before the rotation', async () => {
    await anna.seat('left', anna, {
      hotPublicKey: await anna.hotPublicKey(),
      hotKeyAt: new Date(1000),
      isActive: false,
    })
    const next = await spareKey()
    await anna.db.avatars.update(anna.avatar.id, { currentHotKeyId: next.id })
    // The only seat is inactive and its announcement predates the current key, so it is skipped.
    // If it counted, the avatar would go back to the old key.
    expect(await follow()).toBe('no-seat')
    expect(await currentId()).toBe(next.id)
  })

  it('coalesces concurrent calls into at most one extra run', async () => {
    await anna.seat('tea', anna, { hotPublicKey: await anna.hotPublicKey() })
    const reads = vi.spyOn(anna.db.avatars, 'get')
    const outcomes = await Promise.all(Array.from({ length: 1000 }, () => follow()))
    expect(new Set(outcomes)).toEqual(new Set(['current']))
    // A run that ends in "current" reads the avatar once. The first call starts a run and the
    // other 999 share a single follow-up, which makes two reads.
    expect(reads).toHaveBeenCalledTimes(2)
  })
})

describe('purging local keys when a node holds the avatars', () => {
  const rows = async () =>
    (await anna.db.avatars.count()) +
    (await anna.db.coldKeys.count()) +
    (await anna.db.hotKeys.count())

  it('deletes nothing if any avatar is missing from the node', async () => {
    const before = await rows()
    expect(await purgeWindowKeysOnNode(anna.db, [])).toBe(0)
    // This cold key has no avatar row. Its DID is derived from the key itself, so it still blocks
    // the purge although the node holds Anna.
    await anna.db.coldKeys.put(await generateColdKeyPair('of a deleted identity'))
    expect(await purgeWindowKeysOnNode(anna.db, [anna.did])).toBe(0)
    expect(await rows()).toBe(before + 1)
  })

  it('deletes all key rows if the node has every avatar', async () => {
    const before = await rows()
    expect(await purgeWindowKeysOnNode(anna.db, [anna.did])).toBe(before)
    expect(await rows()).toBe(0)
    // Forgets the message logged by the first purge but keeps the console silent. The second purge
    // finds empty tables and must not log.
    vi.mocked(console.log).mockClear()
    expect(await purgeWindowKeysOnNode(anna.db, [anna.did])).toBe(0)
    expect(console.log).not.toHaveBeenCalled()
  })
})
