import type { Translate } from '@/text/previews'

/** Returns the words with which an invite link is passed on. */
export function shareWords(
  {
    chatName: chat,
    isDirect,
    isPublic,
  }: { chatName: string; isDirect: boolean; isPublic: boolean },
  t: Translate,
) {
  // A direct chat has the name of the person who gets these words, or the user's nickname for them.
  if (isDirect) {
    const text = t('chat.create.dm_share_text')
    return { subject: t('chat.create.dm_share_title'), text, body: text }
  }
  const textOf = (key: string) => t(`invite.share_${isPublic ? 'public_' : ''}${key}`, { chat })
  return {
    subject: t('invite.share_subject', { chat }),
    text: textOf('text'),
    body: textOf('body'),
  }
}
