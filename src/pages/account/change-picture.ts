/*
 * Asks what should happen to an identity's picture and carries the answer out, in two functions
 * that share no state. The first only returns a word, and the second takes either a file to set or
 * null to remove. Failures of the second end in a toast rather than a rejection.
 */
import { profilePictureFromFile } from '@/client/local/profile-picture'
import { translate as t } from '@/locales'
import { caughtWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { AvatarRow } from '@/storage/schema'
import { showOutcome } from '@/shell/dialogs/toast'
import { setIdentityImage } from './identity-commands'

/** Shows an identity's picture menu. Returns "pick", "remove", or another word if it was closed. */
export async function askPictureAction({ name, image }: AvatarRow): Promise<string> {
  const pickText = t(image ? 'profile.avatar.replace_image' : 'profile.avatar.upload_image')
  const removeText = t('profile.avatar.remove_image')
  const { role } = await confirmDialog.present({
    title: t('profile.avatar.picture_title'),
    subtitle: name,
    verticalButtons: true,
    buttons: [
      { text: pickText, role: 'pick', testId: 'avatar-picture-pick' },
      ...(image
        ? [{ text: removeText, role: 'destructive', testId: 'avatar-picture-remove' }]
        : []),
      { text: t('common.close'), role: 'cancel' },
    ],
  })
  // The remove button has the role "destructive", so it is renamed here; "pick" and "cancel" pass
  // through as they are.
  return role === 'destructive' ? 'remove' : role
}

/** Makes a file the identity's picture, or removes the picture, and shows the outcome. */
export async function setPicture(avatarId: string, file: File | null): Promise<void> {
  try {
    // A file is converted first, so a failed conversion reaches the catch before anything is
    // stored. Null becomes the empty string, which setIdentityImage takes as a removal.
    await setIdentityImage(avatarId, file ? await profilePictureFromFile(file) : '')
    showOutcome(
      'success',
      t(file ? 'profile.avatar.image_updated' : 'profile.avatar.image_removed'),
    )
  } catch (error) {
    console.error('[AvatarsSection] Картинка личности не состоялась:', error)
    const failure = file ? 'profile.avatar.image_failed_plain' : 'profile.avatar.update_failed'
    showOutcome('danger', caughtWords(error, t, failure))
  }
}
