import type { ProtocolEvent } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** Publishes what the timeline keeps of a call. */
export const sendCallStreamEvent: (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
) => Promise<void> = notBuilt
