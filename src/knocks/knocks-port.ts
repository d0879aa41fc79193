/*
 * Hands incoming knocks to the inbox and acts on the status that comes back, and seals outgoing
 * ones. An accepted knock leads straight into its chat, while a pending or repeated one is passed
 * on as a possible offer of a lost chat. The caller gets the knock without waiting for either, so
 * failures there are logged and not thrown.
 */
import { logError } from '@/base/errors'
import type { ChatContext } from '@/chat/chat-context'
import type { KnocksPort } from '@/chat/ports'
import type { KnockRecord } from '@/storage/schema'
import type { KnockInbox } from './inbox/knock-inbox'
import { pendingKnocks } from './inbox/knock-rows'
import { knockSubjectKey } from './inbox/knock-subjects'

/** Connects a chat service to its mailbox's inbox. */
export const createKnocksPort = (context: ChatContext, inbox: KnockInbox): KnocksPort => ({
  async take(transport) {
    const knock = await inbox.accept(transport)
    if (knock?.status === 'accepted')
      enterRequestedChat(context, knock).catch(logError('[knocks] The user was not asked:'))
    if (knock?.status === 'pending' || knock?.status === 'repeat')
      import('./direct/offer-again')
        .then(({ offerLostChat }) => offerLostChat(context, knock))
        .catch(logError('[knocks] The lost chat was not offered:'))
    return knock
  },
  configure: (rules) => void inbox.configure(rules),
  async seal({ id, did }, { mailboxPublicKey, hotPublicKey }, content) {
    const { sealKnockToPeer } = await import('./direct-knocks')
    return sealKnockToPeer(context, {
      avatarId: id,
      avatarDid: did,
      mailboxPublicKey,
      hotPublicKey,
      content,
    })
  },
})

/** Joins the chat that a knock offers at the user's own request. If this fails, asks the user. */
async function enterRequestedChat(context: ChatContext, knock: KnockRecord): Promise<void> {
  try {
    const { acceptOffer } = await import('./accept-knock')
    await acceptOffer(context, knock)
  } catch (error) {
    console.error('[knocks] The chat that the user wants to come back to was not entered:', error)
    const pending = await pendingKnocks(context.db)
    const isShown = pending.some((each) => knockSubjectKey(each) === knockSubjectKey(knock))
    // Moves the knock out of 'accepted', so that the user can decide. If a pending knock has the
    // same subject key, this one becomes 'repeat', so the same question is not put twice.
    await context.db.knocks.update(knock.id, { status: isShown ? 'repeat' : 'pending' })
  }
}
