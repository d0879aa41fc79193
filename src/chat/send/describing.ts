import type { ClassFields, EncryptionMode } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

export interface ChatDescription {
  name?: string
  avatar?: string
  pictureFile?: string
}

/** Fails for whoever may not change them. */
export const updateChatMetadata: (
  context: ChatContext,
  chatId: string,
  description: ChatDescription,
) => Promise<void> = notBuilt

export const sendClassDeclaration: (
  context: ChatContext,
  chatId: string,
  fields: ClassFields,
  olderHotKeys: readonly string[],
) => Promise<void> = notBuilt

/** How own messages of a chat were sealed so far. */
export const observedEncryption: (
  context: ChatContext,
  chatId: string,
  did: string,
  hotPublicKeys: readonly string[],
) => Promise<EncryptionMode | 'mixed' | undefined> = notBuilt
