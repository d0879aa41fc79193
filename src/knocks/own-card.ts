import type { ChatContext } from '@/chat/chat-context'
import type { OwnIdentity } from '@/chat/ports'
import { buildParticipantCard, CARD_PASS_TEXT, type PeerCard } from '@/protocol/contact/cards'

type ReadOwnCard = (identity: OwnIdentity | null) => Promise<PeerCard | null>

/**
 * Returns a function that builds an own identity's contact card, or null while a key or the mailbox
 * is missing. The last card is kept, because its proof takes a signature with the cold key.
 */
export function ownCardReader({ keys, ports }: Pick<ChatContext, 'keys' | 'ports'>): ReadOwnCard {
  let last: { contents: string; card: PeerCard } | undefined
  return async (identity) => {
    if (!identity?.did) return null
    const { id, name } = identity
    const mailboxPublicKey = await ports.mailbox?.mailboxKey(identity)
    const hotPublicKey = keys.avatarKeys.getHotPublicKey(id)
    const coldPublicKey = keys.avatarKeys.getColdPublicKey(id)
    if (!mailboxPublicKey || !hotPublicKey || !coldPublicKey) return null

    const contents = JSON.stringify([id, name, mailboxPublicKey, hotPublicKey])
    if (last?.contents === contents) return last.card
    const card = await buildParticipantCard({
      coldPublicKey,
      hotPublicKey,
      mailboxPublicKey,
      name,
      prove: async (did, key) => (await keys.coldKeys.proveOwnership(id, did, key)).signature,
    })
    card.pass = await keys.hotKeys.signData(id, CARD_PASS_TEXT)
    last = { contents, card }
    return card
  }
}
