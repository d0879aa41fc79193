/*
 * Checks the account file's encryption in both directions against a separate implementation, so
 * that a mistake shared by sealing and opening cannot hide, and checks how stored chat times are
 * read.
 */
import { expect, test } from 'vitest'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import {
  accountFileFixture,
  ANNAS_FILE_PASSWORD,
  openSealedText,
  useFullKeyDerivation,
} from '@test/support/account-files'
import {
  chatActivityFromFile,
  decryptFromAccountFile,
  deriveAccountFileKey,
  encryptForAccountFile,
  newAccountFileSalt,
  unpackAccountFile,
} from './account-file-format'
import type { AccountFile } from './account-file'

useFullKeyDerivation()

test('reads and writes the same encryption as another implementation', async () => {
  const file = unpackAccountFile(accountFileFixture('account.kiv.json')) as unknown as AccountFile
  // The default is evaluated only if the list is empty, and then fails the test.
  const [{ coldKey, salt } = expect.fail('no identity')] = file.avatars
  const key = await deriveAccountFileKey(ANNAS_FILE_PASSWORD, salt, file.kdf?.iterations)
  expect(await decryptFromAccountFile(coldKey.encryptedPrivateKey, key)).toBe(
    openSealedText(coldKey.encryptedPrivateKey, ANNAS_FILE_PASSWORD, salt),
  )

  // A fresh salt and the default iteration count, with text beyond ASCII.
  const ownSalt = newAccountFileSalt()
  const sealed = await encryptForAccountFile('Ключ', await deriveAccountFileKey('pass', ownSalt))
  expect(openSealedText(sealed, 'pass', uint8ArrayToBase64(ownSalt))).toBe('Ключ')
})

test('gives a chat without a usable time the epoch, and one from the future the present', () => {
  expect(chatActivityFromFile(1234)).toEqual(new Date(1234))
  for (const unreadable of [undefined, null, 'today', -5, NaN])
    expect(chatActivityFromFile(unreadable)).toEqual(new Date(0))
  // 8e15 is still a valid date, so only the limit to the present brings it down.
  expect(Number(chatActivityFromFile(8e15))).toBeLessThanOrEqual(Date.now())
})
