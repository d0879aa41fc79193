/*
 * Puts three public details of an identity on the clipboard, one per line, and shows them in a
 * dialog if that fails. The key comes from the profile view for the current identity and from the
 * key cache for another one.
 */
import { once } from '@/client/contract/once'
import { translate as t } from '@/locales'
import { copyWithToast } from '@/shell/dialogs/clipboard'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { AvatarRow } from '@/storage/schema'
import { useChatStore } from '@/stores/chat'
import { showOutcome } from '@/shell/dialogs/toast'
import { escapeHtml } from '@/text/escape-html'
import { isCurrentIdentity } from './identity-commands'

/** Copies an identity's name, DID and public cold key. If copying fails, a dialog shows them. */
export async function copyCard({ id, name, did }: AvatarRow): Promise<void> {
  // The catch yields undefined, so a failed read ends in the same toast as a missing key.
  const key = await readColdPublicKey(id).catch((error: unknown) =>
    console.error('[AvatarsSection] The public cold key could not be read:', error),
  )
  if (!did || !key) return showOutcome('danger', t('profile.keys.card_unavailable'))
  const lines = [name, did, key]
  if (await copyWithToast(lines.join('\n'), t('profile.keys.card_copied'))) return
  // The dialog gets markup, so each line is escaped before the line breaks are added.
  const markup = `<code>${lines.map(escapeHtml).join('<br>')}</code>`
  await confirmDialog.alert(t('profile.keys.copy_card'), markup)
}

async function readColdPublicKey(id: string): Promise<string | null | undefined> {
  if (isCurrentIdentity(id))
    return (await once(useChatStore().facade, 'profile', {})).self?.coldPublicKey
  const { avatarKeyCache } = await import('@/keys/identity/avatar-key-cache')
  return avatarKeyCache.getColdPublicKey(id)
}
