import type { EncryptionMode } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

type MaybeMode = Promise<EncryptionMode | undefined>

export const getChatEncryptionMode: (context: ChatContext, chatId: string) => MaybeMode = notBuilt

/** Also takes what another own device said of a chat whose genesis is missing here. */
export const sendEncryptionMode: (context: ChatContext, chatId: string) => MaybeMode = notBuilt

/** Fails for a chat whose class is unknown. */
export const requireChatEncryptionMode: (
  context: ChatContext,
  chatId: string,
) => Promise<EncryptionMode> = notBuilt
