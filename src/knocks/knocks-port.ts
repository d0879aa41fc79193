import type { KnocksPort } from '@/chat/ports'
import type { KnockInbox } from './inbox/knock-inbox'
import type { KnockContext } from './send-knock'

/** Connects a chat service to its mailbox's inbox. */
export const createKnocksPort = (context: KnockContext, inbox: KnockInbox): KnocksPort => ({
  take: (transport) => inbox.accept(transport),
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
