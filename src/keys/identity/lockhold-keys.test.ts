/*
 * Tests key access through the Lockhold extension against a fake that holds one identity in
 * memory. The fake signs with real keys, so signatures and proofs go through the same verifiers as
 * elsewhere, while decryption merely echoes its input. Before each test a new identity is made and
 * the fake is plugged into `keyPorts`; `setColdKeySource('lockhold')` then makes the getters
 * return extension-backed access. The fake's `status` reports one shared object, which tests
 * change and the cleanup restores.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { newIdentity, type TestIdentity } from '@test/support/identity'
import { verifyInviteToken } from '@/protocol/contact/invites'
import { verifyDidOwnership } from '@/protocol/crypto/did'
import { envelopeSigner, signContent, verifyContentSig } from '@/protocol/crypto/signatures'
import { ColdKeyUnavailableError, HotKeyNotInVaultError } from './key-access'
import { signData, verifySignature } from '../crypto/did-crypto'
import {
  getColdKeyAccess,
  getHotKeyAccess,
  resetColdKeyAccess,
  resetHotKeyAccess,
  setColdKeySource,
} from './key-source'
import { type Lockhold, keyPorts } from '../ports'

const avatarId = 'avatar-anna'
/**
 * The fake returns this very object, so tests change it in place with `Object.assign`. A
 * replacement object would not be seen.
 */
const state = { connected: true, unlocked: true, hasProfile: true }
let anna: TestIdentity

/** A fake Lockhold extension that holds one identity. */
const lockholdOf = ({ did, cold, hot, proof }: TestIdentity): Lockhold => ({
  status: async () => state,
  identity: async () => ({
    did,
    coldPublicKey: cold.publicKey,
    hotPublicKey: hot.publicKey,
    name: 'Anna',
  }),
  proveDidOwnership: async () => proof,
  // A raw event has its string signed directly, which is what `signData` relies on for text. For
  // other events the defaults come before the spread, so the event's own `T` and `S` win.
  signMetadata: async (event) =>
    event.type === 'raw'
      ? { sig: await signData(event.value, hot.privateKey) }
      : envelopeSigner.sign({ T: '', S: did, ...event }, hot.privateKey),
  signContent: async (content) => ({
    csg: await signContent(content, hot.privateKey, hot.publicKey),
  }),
  // This is plain text, not a signed token. A test that verifies a token therefore has to pass
  // `recipientDid`, which takes the path through `signData`.
  signInviteToken: async ({ chatId }) => ({ token: `token for ${chatId}` }),
  // Returns each payload unchanged, so tests see whether items were mapped to the right fields,
  // not whether decryption works.
  openContent: async (entries) => entries.map(({ p }) => p),
})

beforeEach(async () => {
  // A new map for each test, so that no stored setting carries over. A missing key gives null, as
  // in browsers.
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  })
  anna = await newIdentity()
  keyPorts.fill({ lockhold: () => lockholdOf(anna) })
})

afterEach(() => {
  resetColdKeyAccess()
  resetHotKeyAccess()
  vi.unstubAllGlobals()
  // A flag switched off by one status case would otherwise stay off for the tests after it.
  Object.assign(state, { connected: true, unlocked: true, hasProfile: true })
})

it('switches cold and hot key access together when the key source changes', () => {
  const local = [getColdKeyAccess(), getHotKeyAccess()]
  expect(local.map(({ source }) => source)).toEqual(['local', 'local'])
  expect([getColdKeyAccess(), getHotKeyAccess()]).toEqual(local)
  // One setter moves both kinds of access, so signing and ownership proofs cannot come from
  // different places.
  setColdKeySource('lockhold')
  expect([getColdKeyAccess().source, getHotKeyAccess().source]).toEqual(['lockhold', 'lockhold'])
  // The extension access does not define this method, so callers have to check for it before
  // calling.
  expect(getColdKeyAccess().hasUserPassword).toBeUndefined()
})

it('signs, proves DID ownership and decrypts through the extension', async () => {
  setColdKeySource('lockhold')
  const [cold, hot] = [getColdKeyAccess(), getHotKeyAccess()]
  const { did } = anna
  const { publicKey } = anna.hot

  const event = { T: 'M', S: did, ts: 1 }
  const sig = await hot.signMetadata(avatarId, event)
  expect(await envelopeSigner.verify({ ...event, sig }, publicKey)).toMatchObject({ valid: true })
  // The string itself is signed, without JSON quotes or a wrapper; otherwise checking it against
  // 'text' would fail.
  expect(await verifySignature('text', await hot.signData(avatarId, 'text'), publicKey)).toBe(true)
  const content = { m: 'Привет' }
  expect(await verifyContentSig(content, await hot.signContent(avatarId, content))).toBe(true)

  const proof = await cold.proveOwnership(avatarId, did, publicKey)
  expect(await verifyDidOwnership(did, publicKey, proof)).toBe(true)
  // The fake always proves Anna's DID, so the mismatch has to be noticed on our side.
  await expect(cold.proveOwnership(avatarId, 'did:kiv:avatar-other', publicKey)).rejects.toThrow(
    'не выводит заявленный DID',
  )
  // Naming a recipient makes the token get built locally and only signed by the extension, so it
  // passes real verification and carries `to`.
  const token = await hot.signInviteToken(avatarId, 'chat', did, { recipientDid: 'did:kiv:boris' })
  expect(await verifyInviteToken(token, 'chat', publicKey, Date.now())).toMatchObject({
    valid: true,
    token: { to: 'did:kiv:boris' },
  })
  const item = { messageId: 'm1', entry: { d: 'd', k: 'k' }, contentPayload: 'p' }
  expect(await hot.openContent(avatarId, did, [item])).toEqual(['p'])
})

it('throws specific errors for unsupported operations and a missing extension', async () => {
  setColdKeySource('lockhold')
  const [cold, hot] = [getColdKeyAccess(), getHotKeyAccess()]
  // The key exists but cannot do this, hence 'external' and not 'absent'.
  await expect(cold.deriveVaultKeys(avatarId)).rejects.toMatchObject({ state: 'external' })
  await expect(hot.ecdhHandle(avatarId)).rejects.toThrow('«ручка ECDH»')

  // The access objects were created while the extension was there. They must look it up again on
  // each use to notice that it has gone.
  keyPorts.fill({ lockhold: () => null })
  await expect(cold.status(avatarId)).rejects.toThrow(ColdKeyUnavailableError)
  await expect(hot.signData(avatarId, 'text')).rejects.toThrow(HotKeyNotInVaultError)
})

// Each row holds the changed flags, then the expected cold and hot status. With `unlocked: false`
// the profile still exists, so the cold key is 'external', but the hot key knows no such state and
// reports 'absent'.
it.each([
  [{}, 'present', 'present'],
  [{ unlocked: false }, 'external', 'absent'],
  [{ connected: false }, 'external', 'absent'],
  [{ hasProfile: false }, 'absent', 'absent'],
])('reports key status for extension state %o', async (change, cold, hot) => {
  Object.assign(state, change)
  setColdKeySource('lockhold')
  expect(await getColdKeyAccess().status(avatarId)).toBe(cold)
  expect(await getHotKeyAccess().status(avatarId)).toBe(hot)
})
