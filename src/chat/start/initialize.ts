import { watchWindowVisibility } from '@/platform/attention'
import type { ChatContext } from '../context'
import { evaluateAllParticipation } from '../membership/upkeep'
import { followOtherTabs } from './other-tabs'
import { setupEventStore } from './seats'

/** Opens the database and takes up what an earlier run of the page left. */
export async function initialize(context: ChatContext): Promise<void> {
  const { db, state, quarantine, outbox } = context
  watchWindowVisibility()
  await db.open()
  state.membershipCache.setDatabase(db)
  setupEventStore(context)
  followOtherTabs(context)
  const evaluated = evaluateAllParticipation(context).catch((error: unknown) => {
    console.error('[ChatService] Шаг участия при старте не удался:', error)
  })
  await Promise.all([evaluated, outbox.start()])
  // Only now: a chat may have been erased, and messages brought back.
  await Promise.all([state.localOps.rehydratePending(db), quarantine.prime()])
  const pending = state.localOps.getPendingCount()
  console.log(`[ChatService] Initialized with ${pending} pending messages`)
}
