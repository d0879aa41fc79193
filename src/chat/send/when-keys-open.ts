import { type HotKeyAccess, HotKeyLockedError } from '@/keys/identity/key-access'
import type { ChatContext } from '../chat-context'

/** Resolves once the keys of the user's identity in the chat can sign, which may take their password. */
export async function whenKeysOpen(
  { identities, keys }: Pick<ChatContext, 'identities' | 'keys'>,
  chatId: string,
): Promise<void> {
  const sender = await identities.findSpeaker(chatId)
  if (!sender) return
  let noteOpened = (): void => {}
  const stop = keys.keyStore.onOpened(() => noteOpened())
  try {
    for (;;) {
      // Before the check, or an unlocking right after it would be missed.
      const opened = new Promise<void>((resolve) => (noteOpened = resolve))
      if (!(await isLocked(keys.hotKeys, sender.id))) return
      await opened
    }
  } finally {
    stop()
  }
}

/** Whether an identity's keys can sign only after the user has entered their password in this tab. */
export const isLocked = (
  hotKeys: Pick<HotKeyAccess, 'signData'>,
  avatarId: string,
): Promise<boolean> =>
  hotKeys.signData(avatarId, '').then(
    () => false,
    (error: unknown) => error instanceof HotKeyLockedError,
  )
