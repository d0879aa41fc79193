import { isNonEmptyString } from '@/base/values'
import { InvalidAccountFileError, unpackAccountFile } from '@/keys/account-file/account-file-text'
import { nativePlatform } from '@/platform/native/native-platform'
import { isRecord } from '@/protocol/encoding'

export const ACCOUNT_FILE_EXTENSION = '.kiv.json'
/** The extension of older files. */
const OLD_EXTENSION = '.kiv'

/** Returns the file types for a file picker. */
export const accountFileAccept = (): string =>
  nativePlatform.isNative ? '*/*' : '.kiv,.json,application/octet-stream'

/** Completes a name with the extension of account files. */
export function accountFileName(name: string): string {
  const lowerCase = name.toLowerCase()
  if (lowerCase.endsWith(ACCOUNT_FILE_EXTENSION)) return name
  if (lowerCase.endsWith(OLD_EXTENSION)) return `${name}.json`
  return name.replace(/\.json$/i, '') + ACCOUNT_FILE_EXTENSION
}

export const isAccountFileName = (name: string): boolean => /\.kiv(\.json)?$/i.test(name)

export function isAccountFileText(text: string): boolean {
  try {
    const { v } = unpackAccountFile(text)
    return v === 1 || v === 2
  } catch {
    return false
  }
}

/** Returns the DIDs that a file names. They are not encrypted, so they prove nothing. */
export function listAccountFileDids(text: string): string[] {
  const { v, did, avatars } = unpackAccountFile(text)
  if (v === 1 && typeof did === 'string') return [did]
  if (v === 2 && Array.isArray(avatars))
    return avatars.map((avatar: unknown) => isRecord(avatar) && avatar.did).filter(isNonEmptyString)
  throw new InvalidAccountFileError(`Файл учётки неизвестной версии: ${String(v)}`)
}

/** Returns when a file was written, if it tells. The date is not encrypted, so it proves nothing. */
export function accountFileDate(text: string): Date | undefined {
  const date = new Date(String(unpackAccountFile(text).exportedAt))
  return Number.isNaN(date.getTime()) ? undefined : date
}
