/*
 * Checks which public key `RecipientKeys` returns for a member when invites, joins and seats
 * supply different ones. Each test starts with an empty store and drives it through the small
 * helpers below. Results are compared by `CryptoKey` identity, so a changed reference means that
 * the stored key was replaced.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { generateECDHKeyPair } from '../crypto/did-crypto'
import { RecipientKeys } from './recipient-keys'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const did = 'did:boris'

const newKey = async () => (await generateECDHKeyPair()).publicKeyData

let keys: RecipientKeys
beforeEach(() => {
  keys = new RecipientKeys()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => void vi.restoreAllMocks())

const join = async (pk: string) => keys.registerJoin({ T: 'J', S: did, pk, cb: CHAT })
const invite = async (ppk: string) =>
  keys.registerInvite({ T: 'I', S: 'did:anna', p: did, ppk, cb: CHAT })
const seat = (hotPublicKey: string, chatId = CHAT) =>
  keys.registerSeats([{ avatarDid: did, hotPublicKey }], chatId)

it("prefers the seat's key to a join's, and uses an invite's key only if no other is known", async () => {
  const seated = await newKey()
  // All steps act on one store, so each depends on the key left by the step before. A seat with
  // only `wrapPublicKey` ranks as an invite and cannot replace one. 'seated as before' passes the
  // weight check (2 >= 2), but the matching text reuses the same `CryptoKey`.
  const steps: [said: string, action: () => Promise<unknown>, replaces: boolean][] = [
    ['invited', async () => invite(await newKey()), true],
    ['invited again', async () => invite(await newKey()), false],
    [
      'a seat of somebody who has not joined',
      async () => keys.registerSeats([{ avatarDid: did, wrapPublicKey: await newKey() }], CHAT),
      false,
    ],
    ['joined', async () => join(await newKey()), true],
    ['seated', () => seat(seated), true],
    ['joined after that', async () => join(await newKey()), false],
    ['seated as before', () => seat(seated), false],
    ['key changed', async () => seat(await newKey()), true],
    ['an empty text', () => seat(''), false],
  ]
  for (const [said, action, replaces] of steps) {
    const before = keys.find(did, CHAT)
    await action()
    expect(keys.find(did, CHAT) !== before, said).toBe(replaces)
  }
})

it('keeps keys per chat, so a forged seat in one chat does not affect another', async () => {
  expect(await seat(await newKey())).toEqual([did])
  const key = keys.find(did, CHAT)
  await seat(await newKey(), 'another chat')
  expect(keys.find(did, CHAT)).toBe(key)
})

it('skips members without a usable key and logs a warning', async () => {
  const seats = [
    { avatarDid: 'did:1', hotPublicKey: 'not a key' },
    { avatarDid: 'did:2' },
    { avatarDid: 'did:3', wrapPublicKey: await newKey() },
  ]
  expect(await keys.registerSeats(seats, CHAT)).toEqual(['did:3'])
  // Members without any key share one warning, while each rejected key gets its own: did:2 and
  // did:1 make two.
  expect(console.warn).toHaveBeenCalledTimes(2)
  expect([keys.has('did:1'), keys.has('did:3')]).toEqual([false, true])
})
