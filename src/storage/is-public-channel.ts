import type { EncryptionMode } from '@/protocol/types'
import type { ClassHint } from './schema'

interface KnownEncryption {
  encryptionMode?: EncryptionMode | undefined
  /** What the invite link says. It counts until the chat's description has arrived. */
  classHint?: ClassHint | undefined
}

/** Whether a chat is a public channel. Its readers have no seats. */
export const isPublicChannel = (chat: KnownEncryption | undefined): boolean =>
  (chat?.encryptionMode ?? chat?.classHint?.encryption) === 'none'
