/*
 * Marks the knock as declined in the local database first, then tells the account's other devices
 * without waiting for it, so a failed announcement is logged and the local answer stands.
 */
import { logError } from '@/base/errors'
import type { ChatContext } from '@/chat/chat-context'
import { announceDeclinedChat } from '@/chat/devices/chat-list-sync'
import { addresseeOf } from './accept-knock'
import { answerPendingKnock } from './inbox/knock-rows'
import { notedAs } from './inbox/knock-subjects'

/** Declines a pending knock, or dismisses a refusal, on the account's other devices too. */
export async function declineKnock(context: ChatContext, id: string): Promise<void> {
  const { db } = context
  const knock = await db.knocks.get(id)
  await answerPendingKnock(db, id, 'declined')
  const notedId = knock && notedAs(knock)
  // A knock without such an id is answered on this device only.
  if (!notedId) return
  addresseeOf(context, knock)
    .then((identity) => announceDeclinedChat(context, notedId, identity.id))
    .catch(logError('[knocks] The other devices were not told of the answer:'))
}
