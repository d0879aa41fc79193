import { useByteFormatter } from '@/locales/byte-format'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { resolveWithin } from '@/protocol/time'
import { useDeviceReset } from '@/shell/account/use-device-reset'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { useChatStore } from '@/stores/chat'
import { useSpaceStore } from '@/stores/space'
import { useBusy } from '@/stores/use-busy'

/** How long the question before a reset may wait for the count of the files that only this device has. */
const COUNT_MS = 2_000

/**
 * Returns the action that erases the app's data on this device after the user has agreed, and whether it is
 * still preparing its question.
 */
export function useAppReset() {
  const store = useChatStore()
  const space = useSpaceStore()
  const { t } = useInterfaceLanguage()
  const { formatBytes } = useByteFormatter()
  const { resetDeviceAsked } = useDeviceReset()
  const { busy, whileBusy } = useBusy()

  /** Returns the size of the user's files of which no other device is known to have a copy. */
  async function countOnlyHere(): Promise<number> {
    const counts = (await resolveWithin(COUNT_MS, space.onlyHereByChat())) ?? []
    // The app's own chats hold a snapshot of nearly every account. Its content is in a backup, too.
    const ofUser = counts.filter(({ chat }) => !store.rowOf(chat)?.isSystem)
    return ofUser.reduce((sum, { bytes }) => sum + bytes, 0)
  }

  async function reset(): Promise<void> {
    if (busy.value) return
    const onlyHere = await whileBusy(countOnlyHere)
    const title = t('profile.danger.reset')
    const message = [
      t('profile.danger.reset_message'),
      onlyHere && t('space.ask.unconfirmed', { size: formatBytes(onlyHere) }),
    ]
      .filter(Boolean)
      .join('\n\n')
    if (await confirmDialog.confirmDestructive(title, message, t('profile.danger.reset_btn')))
      await resetDeviceAsked(title)
  }

  return { reset, busy }
}
