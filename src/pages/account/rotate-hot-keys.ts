/*
 * Sends the command that replaces the hot key and turns its answer into a toast or a dialog. A
 * refused command goes to `showRefusal`, while an accepted one can still list chats that the
 * change did not reach. Only the command runs inside `whileBusy`, not the confirmation before it.
 */
import { getColdKeySource } from '@/keys/identity/key-source'
import { translate as t } from '@/locales'
import { refusalWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { AvatarRow } from '@/storage/schema'
import { useChatStore } from '@/stores/chat'
import type { WhileBusy } from '@/stores/use-busy'
import { showOutcome } from '@/shell/dialogs/toast'
import { isCurrentIdentity } from './identity-commands'

/** Asks for confirmation, replaces the current identity's hot key and shows the outcome. */
export async function rotateHotKeys({ id }: AvatarRow, whileBusy: WhileBusy): Promise<void> {
  const title = t('profile.keys.rotate_hot')
  // The command names no identity. Without this check, the menu of another identity would rotate
  // the current one's key.
  if (!isCurrentIdentity(id))
    return confirmDialog.alert(title, t('profile.keys.rotate_switch_first'))
  const message = t('profile.keys.rotate_message')
  if (!(await confirmDialog.confirm(title, message, t('profile.keys.rotate_btn')))) return

  const answer = await whileBusy(() => useChatStore().facade.command('profile.key.rotate', {}))
  // A refusal arrives as a value. A rejected promise is not caught here and passes on to the
  // caller.
  if (!answer.ok) return showRefusal(answer)
  const { refused } = answer.value
  // With three entries in `refused`, the command still counts as done, and the toast warns with n
  // = 3.
  if (!refused.length) return showOutcome('success', t('profile.keys.rotate_success'))
  console.warn('[AvatarsSection] Ротация не дошла до чатов:', refused)
  showOutcome('warning', t('profile.keys.rotate_partial', { n: refused.length }))
}

async function showRefusal({ code, message }: { code: string; message: string }): Promise<void> {
  console.error('[AvatarsSection] Ротация ключа не состоялась:', code, message)
  if (code === 'keys-locked') return showOutcome('danger', refusalWords({ code }, t))
  // Past this line the code is "unsupported", which gets a dialog that says what is required
  // instead of a short toast.
  if (code !== 'unsupported') return showOutcome('danger', t('profile.keys.rotate_failed'))
  // An import would not help while the key-vault extension holds the key.
  const isInExtension = getColdKeySource() === 'lockhold'
  await confirmDialog.alert(
    t('profile.keys.cold_required_title'),
    t(isInExtension ? 'profile.coldkey.state_lockhold' : 'profile.keys.cold_required_message'),
  )
}
