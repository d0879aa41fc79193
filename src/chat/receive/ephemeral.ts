import type { EphemeralNotice } from '../../protocol/messages'
import type { ProtocolEvent } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** Hands a live signal to the service that it is for. */
export const handleEphemeralEvent: (
  context: ChatContext,
  record: EphemeralNotice,
  chatId: string,
  event: ProtocolEvent,
) => Promise<void> = notBuilt
