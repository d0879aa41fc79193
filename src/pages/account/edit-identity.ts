import { translate as t } from '@/locales'
import { chosenColour, COLOUR_PREFIX } from '@/account/identity/chosen-colour'
import { hasVisibleText } from '@/base/has-visible-text'
import { isNonEmptyString } from '@/base/values'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { AvatarRow } from '@/storage/schema'
import { useAvatarStore } from '@/stores/avatar'
import { personColour } from '@/views/people/person-style'
import { showOutcome } from '@/shell/dialogs/toast'
import { setIdentityName } from './identity-commands'

const NAME_MAX_CHARS = 50

/**
 * Asks for an identity's new name and colour, stores them and shows the outcome. They are stored as soon as the user
 * presses "Save": the dialog answers only once it has closed, and the page may be closed before that.
 */
export const editIdentity = (avatar: AvatarRow) =>
  confirmDialog.present({
    title: t('profile.avatar.edit_title'),
    inputs: [
      {
        name: 'avatarName',
        type: 'text',
        value: avatar.name,
        placeholder: t('profile.avatar.name_placeholder'),
        attributes: { maxlength: NAME_MAX_CHARS },
      },
      {
        name: 'avatarColor',
        type: 'color',
        label: t('profile.avatar.color_label'),
        value: initialColour(avatar),
      },
    ],
    buttons: [
      { text: t('common.cancel'), role: 'cancel' },
      { text: t('common.save'), role: 'confirm', handler: (values) => save(avatar, values) },
    ],
  })

/** Returns false, and asks for a name, if it is blank. The dialog then stays open. */
function save(avatar: AvatarRow, { avatarName, avatarColor }: Record<string, unknown>): boolean {
  if (typeof avatarName !== 'string' || !hasVisibleText(avatarName)) {
    showOutcome('warning', t('avatar.modal.name_placeholder'))
    return false
  }
  const colour = isNonEmptyString(avatarColor) ? COLOUR_PREFIX + avatarColor : undefined
  void store(avatar, avatarName.trim(), colour)
  return true
}

async function store(avatar: AvatarRow, name: string, description?: string): Promise<void> {
  try {
    // Another tab or device may have changed the name while only the colour was chosen here.
    if (name !== avatar.name) await setIdentityName(avatar.id, name)
    if (description && description !== avatar.description)
      await useAvatarStore().updateAvatar(avatar.id, { description })
    showOutcome('success', t('profile.avatar.updated'))
  } catch (error) {
    console.error('[AvatarsSection] Не удалось обновить личность:', error)
    showOutcome('danger', t('profile.avatar.update_failed'))
  }
}

const initialColour = (avatar: AvatarRow): string =>
  chosenColour(avatar) ?? personColour(avatar.id).toLowerCase()
