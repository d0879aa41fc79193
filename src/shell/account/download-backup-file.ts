import { accountFileName } from '@/account/file/account-file-names'
import { saveBlobToDevice } from '@/files/vault/save-blob'

/**
 * Saves an account file to the user's downloads. `location` is empty if the browser took it.
 *
 * @param typedName replaced by `fallbackName` if nothing usable is left of it
 */
export function downloadBackupFile(
  content: string,
  typedName: string,
  fallbackName: string,
): Promise<{ location: string }> {
  const file = new Blob([content], { type: 'application/octet-stream' })
  return saveBlobToDevice(file, backupFileName(typedName, fallbackName))
}

export const backupFileName = (typedName: string, fallbackName: string): string =>
  accountFileName(cleaned(typedName) || fallbackName)

const cleaned = (name: string): string =>
  name
    .trim()
    .replace(/[/\\:*?"<>|]/g, '-')
    .replace(/\.{2,}/g, '.')
    .replace(/^\.|\.$/g, '')

/** Returns today's name for a file with the whole account. */
export const defaultAccountFileName = (): string =>
  accountFileName(`kiv-account-${new Date().toISOString().slice(0, 10)}`)
