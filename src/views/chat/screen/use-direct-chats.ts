import { errorCodeOf } from '@/base/errors'
import { KeySharingNotConfirmedError } from '@/keys/epochs/key-sharing'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { failureWords } from '@/locales/refusal-words'
import { abbreviateDid } from '@/protocol/crypto/did'
import {
  directInviteShareTexts,
  shareOrCopyLink,
  undeliveredWords,
} from '@/shell/dialogs/share-or-copy-link'
import { showOutcome } from '@/shell/dialogs/toast'
import { ensureUnblocked } from '../../people/ensure-unblocked'
import { aboutChat } from '../about-chat'
import type { MainScreenContext } from './main-screen-context'

interface Person {
  avatarDid: string
  name: string
}

/** Opens the direct chat with a person, and invites them to it if they have not joined it yet. */
export function useDirectChats({ store, routeChat, chooseChat, people }: MainScreenContext) {
  const { t } = useInterfaceLanguage()
  const running = new Set<string>()

  async function write({ avatarDid: targetDid, name: targetName }: Person): Promise<void> {
    const identity = store.currentUser
    const [pool] = store.userPools
    if (!identity) return showOutcome('danger', t('chat.dm.no_avatar'))
    if (!pool) return showOutcome('danger', t('chat.dm.no_pools'))
    const { href } = location
    if (!(await ensureUnblocked(targetDid))) return
    const { createOrFindDirectChat, deliverDirectInvite } =
      await import('@/stores/knocks/direct-chat-invite')
    // An invite to somebody who has left all shared chats finds their key only in the address book.
    await rememberPeer(identity.id, { avatarDid: targetDid, name: targetName })
    const order = { targetDid, targetName, poolSlug: pool.slug, creatorAvatarId: identity.id }
    const chat = await createOrFindDirectChat(order)
    // The user may have gone on to another screen meanwhile.
    if (location.href === href) {
      void chooseChat(chat.chatId)
      // Closed any earlier, it would uncover the chat behind it to somebody who is already typing.
      people.dialogs.card.close()
    }
    void rememberPeer(identity.id, { avatarDid: targetDid, name: targetName, chatId: chat.chatId })
    const { inviteUrl, delivered, refusal } = await deliverDirectInvite({ ...order, ...chat })
    // Copying the link would overwrite what the user has copied since they went to another chat.
    if (inviteUrl && !delivered && routeChat.value === chat.chatId)
      await shareOrCopyLink(inviteUrl, directInviteShareTexts(refusal))
    // The chat itself does not say that it waits for somebody who has started and left it.
    else if (!inviteUrl && delivered) showOutcome('success', t('chat.create.dm_invite_sent'))
    else if (refusal) showOutcome('danger', aboutChat(chat.chatId, undeliveredWords(refusal)))
  }

  async function startDirectChat(person: Person): Promise<void> {
    if (running.has(person.avatarDid)) return
    running.add(person.avatarDid)
    try {
      await write(person)
    } catch (error) {
      if (error instanceof KeySharingNotConfirmedError) return
      console.error('[ChatView] The direct chat was not started:', error)
      const isUnknown = errorCodeOf(error) === 'unknown-recipient'
      showOutcome(
        'danger',
        isUnknown
          ? t('invite.recipient_did_hint')
          : failureWords(error, t, 'chat.dm.create_failed'),
      )
    } finally {
      running.delete(person.avatarDid)
    }
  }

  return { startDirectChat }
}

async function rememberPeer(owner: string, { name, ...person }: Person & { chatId?: string }) {
  try {
    const { getContactsService } = await import('@/contacts/contacts-service')
    const { rememberDirectPeer } = await import('@/contacts/remember-direct-peer')
    const peer = { ...person, name: name || abbreviateDid(person.avatarDid) }
    await rememberDirectPeer(getContactsService(), owner, peer)
  } catch (error) {
    console.warn('[ChatView] The contact was not added:', error)
  }
}
