import { ensureUnlocked } from '@/shell/unlock-prompt'
import { calls } from '@/stores/calls'
import { pendingReaction } from './accept-or-switch-call'

/**
 * Declines the call of a chat. Asks for the password of locked keys first, because without them the caller
 * would not hear of it. The call is declined on this device even if the keys stay locked.
 */
export async function declineCall(chatId: string): Promise<void> {
  const { cid } = calls().viewFor(chatId)
  pendingReaction.value = { cid }
  try {
    await ensureUnlocked()
  } finally {
    pendingReaction.value = undefined
  }
  // The caller may have hung up meanwhile, and another call may ring.
  if (calls().viewFor(chatId).cid === cid) await calls().decline(chatId)
}
