import { sleep } from '@/base/sleep'
import { once } from '@/client/contract/once'
import { linkOrigin } from '@/invites/link-origin'
import { translate as t } from '@/locales'
import { cardLink, type PeerCard } from '@/protocol/contact/cards'
import { shareOrCopyLink } from '@/shell/dialogs/share-or-copy-link'
import type { AvatarRow } from '@/storage/schema'
import { useChatStore } from '@/stores/chat'
import type { WhileBusy } from '@/stores/use-busy'
import { showOutcome } from '@/shell/dialogs/toast'

/** The mailbox is set up while the app starts, which takes this long on a slow or busy device. */
const CARD_WAIT_MS = 30_000
const CARD_RETRY_MS = 250

/** Offers a link by which anybody can write to the current identity. */
export async function shareCardLink(_: AvatarRow, whileBusy: WhileBusy): Promise<void> {
  const card = await whileBusy(readCard).catch((error: unknown) =>
    console.error('[AvatarsSection] The contact card could not be read:', error),
  )
  if (!card) return showOutcome('danger', t('profile.keys.share_link_unavailable'))
  await shareOrCopyLink(cardLink(linkOrigin(), card), {
    shareTitle: t('profile.keys.share_link_title'),
    shareText: t('profile.keys.share_link_text'),
    copied: t('profile.keys.share_link_copied'),
    isWarning: false,
    show: t('profile.keys.share_link_show'),
  })
}

async function readCard(): Promise<PeerCard | undefined> {
  const deadline = Date.now() + CARD_WAIT_MS
  for (;;) {
    const { card } = await once(useChatStore().facade, 'profile', {})
    if (card || Date.now() > deadline) return card
    await sleep(CARD_RETRY_MS)
  }
}
