/*
 * Runs whole hot key rotations against an in-memory account and a simulated chat, checking which
 * key signs before, during and after the switch. The announce callback passed to a rotation plays
 * the chats: it writes the new key to a seat and sends the notification that marks the chat as
 * pending. Sending a message then shows whether signing is possible at that moment. Failures are
 * injected before, during and after the announcement to tell a rollback from a switch that has to
 * be completed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { Person } from '@test/support/person'
import { verifyDidOwnership } from '@/protocol/crypto/did'
import { verifySignature } from '../crypto/did-crypto'
import { adoptHotKeys } from './hot-key-handoff'
import { followSeatHotKey } from './hot-key-lifecycle'
import { HotKeyPendingError } from './hot-key-pending'
import { type HotKeyAnnouncement, rotateOwnHotKey } from './hot-key-rotation'
import type { HotKeyEntry } from '../ports'
import { DEFAULT_PASSWORD } from '../sealed/sealing'

let anna: Person
let entries: HotKeyEntry[]
/**
 * The rotation reads this through a callback, so a test can replace it or set it to null after the
 * setup.
 */
let account: { publishHotKey(entry: HotKeyEntry): Promise<boolean> } | null
beforeEach(async () => {
  anna = await Person.named('anna')
  entries = []
  // Pushing returns the new length, so this reports a successful write.
  account = { publishHotKey: async (entry) => entries.push(entry) > 0 }
  await anna.chatKeys.generateDualKeys('tea')
  await anna.seat('tea', anna, { hotPublicKey: await anna.hotPublicKey(), hotKeyAt: new Date(1) })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(async () => {
  vi.restoreAllMocks()
  await anna.db.delete()
})

const rotate = (
  announce: Parameters<typeof rotateOwnHotKey>[1],
  afterSwitch: () => unknown = () => {},
) => {
  // The dependencies object is new on every call, but the pending tracker in it is the same one,
  // and concurrent rotations are matched by that tracker and the avatar id.
  const { db, cold, hot, publicKeys, pending, store } = anna
  const deps = { db, cold, hot, publicKeys, pending, store, personalState: () => account }
  return rotateOwnHotKey(anna.avatar, announce, afterSwitch, deps)
}

/**
 * The seat must be written before the notification, because the listener reads the seat. During
 * our own rotation the notification also marks the chat as pending.
 */
const takeNewKey = async (chatId: string, { newHotPublicKey }: HotKeyAnnouncement) => {
  await anna.seat(chatId, anna, { hotPublicKey: newHotPublicKey, hotKeyAt: new Date() })
  await anna.pending.notifySeatKeyChanged(chatId, anna.did)
}

const say = (chatId: string) =>
  anna.encryption.encryptDualKey({ T: 'M', S: anna.did, m: 'hi' }, chatId, {
    avatarId: anna.avatar.id,
  })

it("publishes the new key to the user's devices, announces it to chats, then signs with it", async () => {
  const previous = await anna.hotPublicKey()
  const switched = vi.fn()
  const result = await rotate(async (announcement) => {
    // Both keys must reach the account before any chat hears of the new one, or another device
    // could meet a key it has no way to obtain.
    expect(entries.map(({ pk }) => pk)).toEqual([previous, announcement.newHotPublicKey])
    // The old key stays current until the announcement returns.
    expect(await anna.hotPublicKey()).toBe(previous)
    const { newHotPublicKey, coldPublicKey, coldKeyProof: signature } = announcement
    const proof = { coldPublicKey, signature }
    expect(await verifyDidOwnership(anna.did, newHotPublicKey, proof)).toBe(true)
    await takeNewKey('tea', announcement)
    return { published: ['tea'], refused: [] }
  }, switched)

  expect(result).toEqual({ published: ['tea'], refused: [] })
  const next = await anna.hotPublicKey()
  expect(next).not.toBe(previous)
  expect(anna.publicKeys.getHotPublicKey(anna.avatar.id)).toBe(next)
  // Both keys are published again, signed with the new key.
  expect(entries.map(({ pk }) => pk)).toEqual([previous, next, previous, next])
  // The closing followSeatHotKey call finds the seat's key already current, so it does not run the
  // callback a second time.
  expect(switched).toHaveBeenCalledOnce()
  await say('tea')
})

it('lets another device of the avatar import the new key and sign with it', async () => {
  const phone = await Person.named('phone')
  const { avatar } = anna
  // The second device starts with the same avatar, cold key and old hot key, as they were before
  // the rotation.
  await phone.db.avatars.put(avatar)
  await phone.db.coldKeys.bulkPut(await anna.db.coldKeys.toArray())
  await phone.db.hotKeys.bulkPut(await anna.db.hotKeys.toArray())
  await rotate(async (announcement) => {
    await takeNewKey('tea', announcement)
    return { published: ['tea'], refused: [] }
  })

  // Only the seats are copied, so the phone knows which key the chat expects before it holds that
  // key.
  await phone.db.chatIntroductions.bulkPut(await anna.db.chatIntroductions.toArray())
  const follow = () => followSeatHotKey(phone.keyDependencies, avatar)
  expect(await follow()).toBe('pending')
  expect(phone.pending.has('tea')).toBe(true)
  // The account holds four entries, two for each key. The old key is already stored and the new
  // one is added once, so one is adopted and none refused.
  expect(await adoptHotKeys(phone.keyDependencies, avatar, entries)).toEqual({
    adopted: 1,
    refused: 0,
  })
  expect(await follow()).toBe('switched')
  expect(phone.pending.has('tea')).toBe(false)
  const signature = await phone.hot.signData(avatar.id, 'text')
  expect(await verifySignature('text', signature, await anna.hotPublicKey())).toBe(true)
  await phone.db.delete()
})

it('blocks signing in a chat that already has the new key until the rotation completes', async () => {
  await rotate(async (announcement) => {
    // The chat has not taken the new key yet, so the old one can still sign there.
    await say('tea')
    await takeNewKey('tea', announcement)
    await expect(say('tea')).rejects.toThrow(HotKeyPendingError)
    return { published: ['tea'], refused: [] }
  })
  await say('tea')
})

// The first two cases fail while the keys are handed to the account, before any chat is told. The
// third fails after the announcement, when no chat accepted it. In all three the new key's row is
// deleted.
it.each([
  ['no account storage', () => (account = null), 'Служба коллекций не поднята'],
  [
    'an entry that was not written',
    () => (account = { publishHotKey: async () => false }),
    'ротация не начата',
  ],
  ['refusal everywhere', () => {}, 'K не принят ни в одном чате: late; no seat'],
])('rolls back the rotation after %s', async (_, prepare, message) => {
  prepare()
  // Only the last case gets as far as returning this list, whose reasons are joined into the
  // expected message.
  const refused = ['late', 'no seat'].map((reason) => ({ chatId: 'tea', reason }))
  await expect(rotate(async () => ({ published: [], refused }))).rejects.toThrow(message)
  const rows = await anna.db.hotKeys.toArray()
  expect(rows.map(({ id }) => id)).toEqual([anna.avatar.currentHotKeyId])
  await say('tea')
})

it('switches to the new key if the announcement fails after reaching some chats', async () => {
  const switched = vi.fn()
  let announced = ''
  const rotation = rotate(async (announcement) => {
    announced = announcement.newHotPublicKey
    await takeNewKey('tea', announcement)
    // An ordinary error does not prove that the key was refused, so its row is kept. The seat
    // already names the new key, and the cleanup step switches to it before the error reaches the
    // caller.
    throw new Error('offline')
  }, switched)
  await expect(rotation).rejects.toThrow('offline')
  expect(await anna.hotPublicKey()).toBe(announced)
  expect(anna.publicKeys.getHotPublicKey(anna.avatar.id)).toBe(announced)
  expect(switched).toHaveBeenCalledOnce()
  await say('tea')
})

it('says that the keys are locked', async () => {
  await anna.cold.changePassword(anna.avatar.id, DEFAULT_PASSWORD, 'tulip')
  anna.store.lockKeyStore()
  const announce = vi.fn()
  // The caller must be able to tell locked keys from a missing cold key, so the error code is
  // checked.
  await expect(rotate(announce)).rejects.toMatchObject({ code: 'keys-locked' })
  expect(announce).not.toHaveBeenCalled()
})

it('runs one rotation for concurrent callers', async () => {
  const announce = vi.fn(async (announcement: HotKeyAnnouncement) => {
    await takeNewKey('tea', announcement)
    return { published: ['tea'], refused: [] }
  })
  const [one, other] = await Promise.all([rotate(announce), rotate(announce)])
  expect(other).toBe(one)
  expect(announce).toHaveBeenCalledOnce()
  // A finished rotation is not reused, so this call makes another key.
  await rotate(announce)
  // The original key plus two rotations. Without sharing, the concurrent pair would have made a
  // fourth.
  expect(await anna.db.hotKeys.count()).toBe(3)
})

it('rotates the key of an avatar that has no chats', async () => {
  await anna.db.chatIntroductions.clear()
  const previous = await anna.hotPublicKey()
  // Nothing published counts as a refusal only if some chat refused, so empty lists let the
  // rotation go through.
  const nobody = { published: [], refused: [] }
  expect(await rotate(async () => nobody)).toEqual(nobody)
  expect(await anna.hotPublicKey()).not.toBe(previous)
})
