import { useEventListener } from '@vueuse/core'
import { currentIdentity } from '@/account/current-user'
import { logError } from '@/base/errors'
import { translate as t } from '@/locales'
import { reasonWords } from '@/locales/refusal-words'
import { showOutcome, showToast } from '@/shell/dialogs/toast'
import { closeOpenMenus } from '@/shell/menus'
import { navigate } from '@/shell/navigation'
import { holdKnockNote } from '@/stores/knocks/knock-notes'
import { answerKnock, type KnockRequest } from '@/stores/knocks/knock-requests'

export type KnockAnswer = 'accept' | 'accept-and-add' | 'decline'

/**
 * Accepts or declines a request. Opens the chat if it was accepted, unless the user has gone on to
 * another screen or begun to write something meanwhile. Returns whether the request is answered.
 */
export async function answerRequest(request: KnockRequest, how: KnockAnswer): Promise<boolean> {
  const { id, senderDid, senderName, note } = request
  const { href } = location
  let isWriting = false
  const stop = useEventListener('input', () => (isWriting = true), { capture: true })
  const isContact = how === 'accept-and-add'
  try {
    // The answer can take a while, and the user may close the app meanwhile.
    if (isContact)
      await addToContacts(request).catch(logError('[Стук] The contact was not added yet:'))
    const chat = await answerKnock(id, how === 'decline' ? 'declined' : 'accepted')
    if (!chat) return true
    if (note) holdKnockNote(chat, { from: senderName ?? senderDid, text: note })
    if (isContact) await addToContacts(request, chat).catch(warnOfMissingContact)
    if (location.href !== href || isWriting) return true
    await navigate({ type: 'open-chat', chat, from: 'knock' })
    await closeOpenMenus()
    return true
  } catch (error) {
    console.error('[Стук] The answer did not go through:', error)
    const message = t('knock.answer_failed', { reason: reasonWords(error, t) })
    void showToast({ message, duration: 4000, color: 'danger' })
    return false
  } finally {
    stop()
  }
}

async function addToContacts(
  { senderDid: avatarDid, senderName: name }: KnockRequest,
  chatId?: string,
): Promise<void> {
  const owner = currentIdentity()
  if (!owner) throw new Error('No identity is chosen')
  const { getContactsService } = await import('@/contacts/contacts-service')
  const { rememberDirectPeer } = await import('@/contacts/remember-direct-peer')
  await rememberDirectPeer(getContactsService(), owner.id, { avatarDid, chatId, name })
}

/** The chat is open by now. */
function warnOfMissingContact(error: unknown): void {
  console.warn('[Стук] The contact was not added:', error)
  showOutcome('warning', t('knock.contact_failed'))
}
