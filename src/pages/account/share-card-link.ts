import { once } from '@/client/contract/once'
import { linkOrigin } from '@/invites/link-origin'
import { translate as t } from '@/locales'
import { cardLink } from '@/protocol/contact/cards'
import { shareOrCopyLink } from '@/shell/dialogs/share-or-copy-link'
import { useChatStore } from '@/stores/chat'
import { showOutcome } from '@/views/settings-kit/show-outcome'

/** Offers a link by which anybody can write to the current identity. */
export async function shareCardLink(): Promise<void> {
  const profile = await once(useChatStore().facade, 'profile', {}).catch((error: unknown) =>
    console.error('[AvatarsSection] The contact card could not be read:', error),
  )
  if (!profile?.card) return showOutcome('danger', t('profile.keys.share_link_unavailable'))
  await shareOrCopyLink(cardLink(linkOrigin(), profile.card), {
    shareTitle: t('profile.keys.share_link_title'),
    shareText: t('profile.keys.share_link_text'),
    copied: t('profile.keys.share_link_copied'),
    show: t('profile.keys.share_link_show'),
  })
}
