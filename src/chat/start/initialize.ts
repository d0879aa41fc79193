import { logError } from '@/base/errors'
import { watchWindowVisibility } from '@/platform/window-visibility'
import type { ChatContext } from '../chat-context'
import { evaluateAllParticipation } from '../membership/upkeep'
import { watchOtherTabs } from './other-tabs'
import { setupEventStore } from './setup-event-store'

/**
 * Opens the database and restores the outbox, pending messages and quarantine from the last
 * session.
 */
export async function initialize(context: ChatContext): Promise<void> {
  const { db, state, quarantine, outbox } = context
  watchWindowVisibility()
  await db.open()
  state.membershipCache.setDatabase(db)
  setupEventStore(context)
  watchOtherTabs(context)
  const evaluated = evaluateAllParticipation(context).catch(
    logError('[ChatService] Шаг участия при старте не удался:'),
  )
  await Promise.all([evaluated, outbox.start()])
  // This must come last: the steps above may erase a chat or restore messages from the outbox.
  await Promise.all([state.localOps.rehydratePending(db), quarantine.prime()])
  const pending = state.localOps.getPendingCount()
  console.log(`[ChatService] Initialized with ${pending} pending messages`)
}
