import { bindAvatarToChat, switchToAvatar } from '@/account/identity/chat-avatars'
import { createAvatar } from '@/account/identity/create-avatar'
import { errorCodeOf } from '@/base/errors'
import { omitNullish } from '@/base/values'
import { currentLocale, translate } from '@/locales'
import { languageOptions } from '@/locales/language-choices'
import { caughtWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import type { AvatarRow } from '@/storage/schema'
import type { ChatStore } from '@/stores/chat'
import { ChatPanes } from '@/stores/panes'
import { InviteContext } from '../../joining/invite-flow'

type IdentitySwitchDeps = Pick<ChatStore, 'inviteOwnAvatar' | 'switchAvatar' | 'ensureIntroduced'>

/** Makes an identity the one that joins the invite on screen, or else the one that writes. */
export async function chooseIdentity(
  store: IdentitySwitchDeps,
  avatar: AvatarRow,
  chatId: string | undefined,
): Promise<void> {
  if (InviteContext.isActive.value) return InviteContext.selectAvatar(avatar)
  try {
    await switchIdentity(store, avatar, chatId)
  } catch (error) {
    console.error('[ChatView] Failed to switch the identity:', error)
    if (errorCodeOf(error) === 'join-denied') return showDenial()
    // The user would go on writing as somebody else than they think.
    showOutcome('danger', caughtWords(error, translate))
  }
}

async function switchIdentity(
  store: IdentitySwitchDeps,
  avatar: AvatarRow,
  chatId: string | undefined,
): Promise<void> {
  // Ask first, while the current identity is still the one that can invite.
  const invitation = chatId && avatar.did ? await store.inviteOwnAvatar(chatId, avatar.id) : null
  if (invitation && !invitation.ok) {
    console.warn('[ChatView] The identity may not join:', invitation.reason)
    return showDenial()
  }
  // The user may have gone to another chat meanwhile, in which they write as somebody else.
  if (chatId && ChatPanes.activeChatId !== chatId) await bindAvatarToChat(avatar.id, chatId)
  else {
    await switchToAvatar(avatar.id, chatId)
    await store.switchAvatar(avatar)
  }
  if (!chatId || !invitation) return
  const { inviteToken, inviterDid } = invitation
  await store.ensureIntroduced(avatar, chatId, omitNullish({ inviteToken, inviterDid }))
}

const showDenial = (): void => showOutcome('warning', translate('chat_view.avatar_switch_denied'))

/** Asks for a name and a language, creates an identity from them and chooses it. */
export async function createIdentity(
  store: IdentitySwitchDeps,
  chatId: string | undefined,
): Promise<void> {
  const { role, data } = await confirmDialog.present({
    title: translate('profile.avatar.create_title'),
    message: translate('chat_view.avatar_prompt'),
    inputs: [
      { name: 'name', type: 'text', placeholder: translate('avatar.modal.name_placeholder') },
      {
        name: 'language',
        type: 'select',
        label: translate('profile.avatar.language_label'),
        value: currentLocale(),
        options: languageOptions(),
      },
    ],
    buttons: [
      { text: translate('common.cancel'), role: 'cancel' },
      { text: translate('common.ok'), role: 'confirm' },
    ],
  })
  const name = data.name?.trim()
  if (role !== 'confirm' || !name) return
  try {
    await chooseIdentity(
      store,
      await createAvatar(name, undefined, undefined, data.language),
      chatId,
    )
  } catch (error) {
    const message = caughtWords(error, translate, 'profile.avatar.create_failed')
    showOutcome('danger', message)
  }
}
