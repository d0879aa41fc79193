import {
  base64ToUint8Array,
  decodeUtf8,
  isRecord,
  safeJsonParse,
  uint8ArrayToBase64,
  utf8,
} from '@/protocol/encoding'
import type { AccountFile, AvatarFile } from './account-file'

// The encryption is in another module, because the first screen only looks at files.

/** Thrown for text that is not an account file, or not one that this version can read. */
export class InvalidAccountFileError extends Error {
  override readonly name = 'InvalidAccountFileError'

  constructor(message = 'Invalid export data format') {
    super(message)
  }
}

export const packAccountFile = (file: AccountFile | AvatarFile): string =>
  uint8ArrayToBase64(utf8(JSON.stringify(file)))

/** Decodes a file's text without checking any field. */
export function unpackAccountFile(text: string): Record<string, unknown> {
  const file = decode(text.trim())
  if (!isRecord(file)) throw new InvalidAccountFileError()
  return file
}

function decode(text: string): unknown {
  try {
    return safeJsonParse(decodeUtf8(base64ToUint8Array(text)))
  } catch {
    // The parser's message may quote the file, so it must reach neither a log nor the screen.
    return undefined
  }
}
