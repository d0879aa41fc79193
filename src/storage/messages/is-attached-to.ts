import type { MessageView } from '@/protocol/types'
import type { FileMetadataRow } from '../schema'

/**
 * Whether a message's author announced this file in the message's chat. A message can name any file
 * id, and must not pass off somebody else's file as its own.
 */
export const isAttachedTo = (
  { chatId, senderAvatarId }: Pick<MessageView, 'chatId' | 'senderAvatarId'>,
  file: Pick<FileMetadataRow, 'chatId' | 'senderDid'>,
): boolean =>
  file.chatId === chatId &&
  // Only messages written on this device have a local avatar id in place of a DID.
  (file.senderDid === senderAvatarId || !senderAvatarId.startsWith('did:'))
