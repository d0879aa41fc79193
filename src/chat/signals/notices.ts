import type { MessageView } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'
import type { Arrival } from '../receive/outcomes'

/** Tells the person of somebody else's new message, if they want that. */
export const showNotificationForMessage: (
  context: ChatContext,
  message: MessageView,
  arrival: Arrival,
) => Promise<void> = notBuilt
