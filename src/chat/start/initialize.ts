import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { watchWindowVisibility } from '@/platform/window/window-visibility'
import { settingOrDefault } from '@/storage/settings/registry'
import type { ChatContext } from '../chat-context'
import { updateClosedChats } from '../lists/update-closed-chats'
import { keepEvaluatingParticipation } from '../participation/evaluate-participation'
import { watchOtherTabs } from './other-tabs'
import { setupEventStore } from './setup-event-store'

/**
 * Opens the database and restores the outbox, pending messages and quarantine from the last
 * session.
 */
export async function initialize(context: ChatContext): Promise<void> {
  const { db, state, quarantine, outbox } = context
  watchWindowVisibility()
  context.identities.onChanged(context.opening.showOnline)
  // A new user can share a chat's key before the services have started. Until this is set, every
  // such step asks first.
  setKeySharingPolicy(() =>
    settingOrDefault(context.ports.identity.settings(), 'askBeforeKeySharing'),
  )
  await db.open()
  state.membershipCache.setDatabase(db)
  setupEventStore(context)
  watchOtherTabs(context)
  updateClosedChats(context)
  await Promise.all([keepEvaluatingParticipation(context), outbox.start()])
  // This must come last: the steps above may erase a chat or restore messages from the outbox.
  await Promise.all([state.localOps.rehydratePending(db), quarantine.prime()])
  const pending = state.localOps.getPendingCount()
  console.log(`[ChatService] Initialized with ${pending} pending messages`)
}
