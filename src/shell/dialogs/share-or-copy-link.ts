import { translate as t } from '@/locales'
import { copyText } from './clipboard'
import { confirmDialog, escapeMarkup } from './dialog-queue'
import { showToast } from './toast'

export interface ShareTexts {
  shareTitle: string
  shareText: string
  /** Shown once the link has been copied. */
  copied: string
  /** Title of the dialog that shows the link if it cannot be copied. */
  show: string
}

/** Offers a link to pass on: in the system's share dialog, else by copying it, else by showing it. */
export async function shareOrCopyLink(
  url: string,
  { shareTitle: title, shareText: text, copied, show }: ShareTexts,
): Promise<'shared' | 'copied' | 'shown'> {
  if (await shareByDevice({ title, text, url })) return 'shared'
  if (await copyText(url)) {
    void showToast({ message: copied, duration: 3000, color: 'warning' })
    return 'copied'
  }
  await confirmDialog.alert(show, `<code>${escapeMarkup(url)}</code>`)
  return 'shown'
}

async function shareByDevice(data: ShareData): Promise<boolean> {
  if (!('share' in navigator)) return false // Not offered by every browser.
  try {
    await navigator.share(data)
    return true
  } catch {
    return false // The user may have cancelled, and still wants the link.
  }
}

export const directInviteShareTexts = (): ShareTexts => ({
  shareTitle: t('chat.create.dm_share_title'),
  shareText: t('chat.create.dm_share_text'),
  copied: t('chat.create.dm_invite_copy'),
  show: t('chat.create.dm_invite_show'),
})
