import { createDecipheriv, pbkdf2Sync } from 'node:crypto'
import { readFileSync } from 'node:fs'

/** The password of the files in `test/fixtures/account-files`. All of them hold Anna's identity. */
export const ANNAS_FILE_PASSWORD = 'anna opens her file'

export type AccountFileFixture = 'account.kiv.json' | 'account-without-kdf.kiv' | 'avatar.kiv'

export const accountFileFixture = (name: AccountFileFixture): string =>
  readFileSync(`test/fixtures/account-files/${name}`, 'utf8')

/**
 * Makes the test file derive keys with the full number of iterations, which these files need. Other
 * unit tests use fewer; see `setup.ts`.
 */
export const useFullKeyDerivation = (): boolean =>
  Reflect.deleteProperty(globalThis.crypto.subtle, 'deriveKey')

/** Decrypts a sealed text of an account file without the app's own code. */
export function openSealedText(
  sealed: string,
  password: string,
  salt: string,
  iterations = 600_000,
): string {
  const key = pbkdf2Sync(password, Buffer.from(salt, 'base64'), iterations, 32, 'sha256')
  const bytes = Buffer.from(sealed, 'base64')
  const cipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12))
  cipher.setAuthTag(bytes.subarray(-16))
  return Buffer.concat([cipher.update(bytes.subarray(12, -16)), cipher.final()]).toString('utf8')
}
