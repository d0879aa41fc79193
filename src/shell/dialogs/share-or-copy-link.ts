import { translate as t } from '@/locales'
import { type RefusalInfo, refusalWords } from '@/locales/refusal-words'
import { escapeHtml } from '@/text/escape-html'
import { copyText } from './clipboard'
import { confirmDialog } from './dialog-queue'
import { showToast } from './toast'

export interface ShareTexts {
  shareTitle: string
  shareText: string
  /** Shown once the link has been copied. */
  copied: string
  /** Whether `copied` tells of a problem, such as an invite that could not be delivered. */
  isWarning: boolean
  /** Title of the dialog that shows the link if it cannot be copied. */
  show: string
}

/** Offers a link to pass on: in the system's share dialog, else by copying it, else by showing it. */
export async function shareOrCopyLink(
  url: string,
  { shareTitle: title, shareText: text, copied, isWarning, show }: ShareTexts,
): Promise<'shared' | 'copied' | 'shown'> {
  if (await shareByDevice({ title, text, url })) return 'shared'
  if (await copyText(url)) {
    // A relay's reason for refusing can be long.
    const duration = Math.max(3000, copied.length * 30)
    void showToast({ message: copied, duration, color: isWarning ? 'warning' : 'success' })
    return 'copied'
  }
  await confirmDialog.alert(show, `<code>${escapeHtml(url)}</code>`)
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

/** Says that an invite did not reach the person's mailbox. That we know of none is no reason to show. */
export const undeliveredWords = (refusal: RefusalInfo): string =>
  refusalWords(refusal.code === 'not-found' ? {} : refusal, t, 'write_me.not_delivered')

/** `refusal` is why the invite did not reach the person's mailbox. */
export const directInviteShareTexts = (refusal?: RefusalInfo): ShareTexts => ({
  shareTitle: t('chat.create.dm_share_title'),
  shareText: t('chat.create.dm_share_text'),
  copied:
    refusal && refusal.code !== 'not-found'
      ? `${asSentence(refusalWords(refusal, t, 'write_me.not_delivered'))} ${t('invite.toast_copied')}`
      : t('chat.create.dm_invite_copy'),
  isWarning: true,
  show: t('chat.create.dm_invite_show'),
})

const asSentence = (text: string): string => text.replace(/[^.!?]$/, '$&.')
