/*
 * Checks what `openAccountFile` accepts, refuses or only reports. Most cases start from one valid
 * sample, which `changed` unpacks, alters and packs again without the password, just as anyone
 * holding the file could. A fault in an identity rejects the whole file, while a damaged section
 * only adds a message and leaves the rest usable.
 */
import { expect, test } from 'vitest'
import type { AccountFile } from '@/keys/account-file/account-file'
import { packAccountFile, unpackAccountFile } from '@/keys/account-file/account-file-format'
import {
  accountFileFixture,
  ANNAS_FILE_PASSWORD,
  useFullKeyDerivation,
} from '@test/support/account-files'
import { openAccountFile, verifyAccountPassword } from './open-account-file'

useFullKeyDerivation()

const FILE = accountFileFixture('account.kiv.json')

/** Returns the sample file after a change that needs no password. */
function changed(change: (file: AccountFile) => void, text = FILE): string {
  // Each call unpacks the text anew, so a change may mutate the object without affecting other
  // tests.
  const file = unpackAccountFile(text) as object as AccountFile
  change(file)
  return packAccountFile(file)
}

const first = ({ avatars: [avatar] }: AccountFile) => avatar!

test.each(['account.kiv.json', 'account-without-kdf.kiv'] as const)(
  'opens %s with everything in it',
  async (name) => {
    const file = await openAccountFile(accountFileFixture(name), ANNAS_FILE_PASSWORD)
    expect(file).toMatchObject({
      errors: [],
      avatars: [{ name: 'Anna', isDefault: true, language: 'ru' }],
      buddies: [{ name: 'Attic', autoInvite: false }],
      chats: [{ chatName: 'Allotment', readMsgId: 'message-7' }, { chatName: 'Seeds' }],
      pools: [{ slug: 'garden' }, { type: 'vault' }],
    })
    // The vault pool is returned twice, in the list and as `vaultPool`, and both must agree.
    expect(file.pools[1]).toEqual(file.vaultPool)
  },
)

test('invites no history bot automatically that anybody could have added to the file', async () => {
  const stranger = { name: 'Mallory', buddyDid: 'did:mallory', autoInvite: true }
  const file = changed(({ buddies }) => buddies.push(stranger))
  // The added bot is in the plain `buddies` list. That list is read only if there is no sealed
  // one, and its automatic invites are then switched off.
  const { buddies } = await openAccountFile(file, ANNAS_FILE_PASSWORD)
  expect(buddies[1]).toEqual({ ...stranger, autoInvite: false })
})

test('opens a file of the first version', async () => {
  const file = await openAccountFile(accountFileFixture('avatar.kiv'), ANNAS_FILE_PASSWORD)
  expect(file).toMatchObject({ avatars: [{ name: 'Anna' }], chats: [], errors: [] })
})

/**
 * `toThrow` looks for a substring, so these are fragments. The error for foreign keys also begins
 * with `Invalid export data`, hence `BAD_KEYS` matches its end.
 */
const BAD_PASSWORD = 'Invalid password'
const BAD_KEYS = 'another identity'
const BAD_FILE = 'Invalid export data'

// Each change breaks one rule. For example, 1000 iterations is below the minimum of 100,000, and
// an entry with another salt derives a key that cannot open its texts, although the first identity
// still opens.
test.each<[what: string, change: (file: AccountFile) => void, refusal: string]>([
  ['a DID that is not its own', (file) => (first(file).did += 'x'), BAD_KEYS],
  [
    "another identity's public key",
    (file) => (first(file).hotKey.publicKey = first(file).coldKey.publicKey),
    BAD_KEYS,
  ],
  [
    'an identity that the password does not open',
    (file) => file.avatars.push({ ...first(file), salt: btoa('another salt----') }),
    BAD_PASSWORD,
  ],
  ['no hot key', (file) => (first(file).hotKey.encryptedPrivateKey = ''), BAD_FILE],
  ['no identity', (file) => (file.avatars = []), BAD_FILE],
  ['no list of identities', (file) => Reflect.deleteProperty(file, 'avatars'), 'раздела личностей'],
  ['an unknown version', (file) => Object.assign(file, { v: 3 }), 'Unsupported export version: 3'],
  [
    'too few iterations',
    (file) => (file.kdf!.iterations = 1000),
    'Unsupported key derivation iterations in backup: 1000',
  ],
  [
    'an unknown hash',
    (file) => (file.kdf!.hash = 'MD5'),
    'Unsupported key derivation hash in backup: MD5',
  ],
])('refuses a file with %s', async (_, change, refusal) => {
  await expect(openAccountFile(changed(change), ANNAS_FILE_PASSWORD)).rejects.toThrow(refusal)
})

test('refuses a wrong password, and text that is no account file', async () => {
  for (const open of [openAccountFile, verifyAccountPassword]) {
    await expect(open(FILE, 'boris')).rejects.toThrow(BAD_PASSWORD)
    // The password is right here, so the cut text must be reported as a bad file and not as a
    // wrong password.
    await expect(open(FILE.slice(0, -100), ANNAS_FILE_PASSWORD)).rejects.toThrow(BAD_FILE)
  }
})

test('reports a damaged section and opens the others', async () => {
  // Puts another section's sealed text in place of the pool list. The failure is caught inside
  // that section.
  const damaged = changed((file) => (file.pools!.entries = file.vaultPool!.keyPair))
  const file = await openAccountFile(damaged, ANNAS_FILE_PASSWORD)
  // Each `{}` matches any object, so this checks only that both chats are still there.
  expect(file).toMatchObject({ pools: [], chats: [{}, {}] })
  expect(file.errors).toEqual([expect.stringContaining('Pool restore from export')])
})

test('accepts an identity whose cold key is held elsewhere', async () => {
  // An empty sealed key is skipped in decryption and comes out as an empty string. The DID is
  // still checked against the cold public key.
  const text = changed((file) => (first(file).coldKey.encryptedPrivateKey = ''))
  const { avatars } = await openAccountFile(text, ANNAS_FILE_PASSWORD)
  expect(avatars[0]!.coldKey.privateKey).toBe('')
})
