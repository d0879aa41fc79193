import { shallowRef } from 'vue'
import { once } from '@/client/contract/once'
import { useByteFormatter } from '@/locales/byte-format'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { caughtWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { useChatStore } from '@/stores/chat'
import { useSpaceStore } from '@/stores/space'
import { useBusy } from '@/stores/use-busy'
import { showOutcome } from '@/shell/dialogs/toast'
import { type MediaUsage, usageFromSpaceView } from './storage-usage'

/** Counts the stored media, and clears it for one chat or for all. */
export function useStorageUsage() {
  const { facade } = useChatStore()
  const space = useSpaceStore()
  const { t } = useInterfaceLanguage()
  const { formatBytes } = useByteFormatter()
  const { busy, whileBusy } = useBusy()
  /** Undefined until the first count has succeeded. */
  const usage = shallowRef<MediaUsage>()
  const isUnknown = shallowRef(false)
  let latest = 0

  async function loadStorageUsage(): Promise<void> {
    const own = ++latest
    const view = await once(facade, 'space', {}).catch((error: unknown) =>
      console.warn('[StorageDataSection] занятое место не посчитано:', error),
    )
    if (own !== latest) return
    isUnknown.value = !view || view.unknown === true
    if (view && !view.unknown) usage.value = usageFromSpaceView(view)
  }

  async function clearMedia(scope: { all: true } | { chat: string }): Promise<void> {
    try {
      const answer = await facade.command('space.clear', scope)
      if (!answer.ok) throw new Error(answer.message)
      await Promise.all([loadStorageUsage(), space.load()])
      showOutcome('success', t('storage.freed', { size: formatBytes(answer.value.freedBytes) }))
    } catch (error) {
      showOutcome('danger', caughtWords(error, t, 'storage.clear_failed'))
    }
  }

  /** Returns a warning if nobody else may have a copy of what is cleared. `onlyHere` is what is known to have none. */
  async function lastCopyWarning(onlyHere = 0, chat?: string): Promise<string | undefined> {
    const unconfirmed = await space.unconfirmedBytes(chat)
    if (unconfirmed > onlyHere)
      return t('space.ask.unconfirmed', { size: formatBytes(unconfirmed) })
    return onlyHere ? t('space.ask.only_here', { size: formatBytes(onlyHere) }) : undefined
  }

  /**
   * Asks before it clears anything, but only while `isShown` returns true: others may take seconds to tell
   * which copies they have.
   */
  async function clearAll(isShown = () => true): Promise<void> {
    const warning = await whileBusy(() => lastCopyWarning(space.view?.onlyHere ?? 0))
    if (!isShown()) return
    const isAgreed = await confirmDialog.confirmDestructive(
      t('storage.clear_all_title'),
      [t('storage.clear_all_message'), warning].filter(Boolean).join(' '),
      t('storage.clear_btn'),
    )
    if (isAgreed) await whileBusy(() => clearMedia({ all: true }))
  }

  /**
   * Like `clearAll`, but asks only if that would delete the last copy of something. Returns false if the
   * chat's media stays.
   */
  async function clearChat(chat: string, isShown = () => true): Promise<boolean> {
    const warning = await whileBusy(async () => {
      const onlyHere = (await space.onlyHereByChat()).find((used) => used.chat === chat)?.bytes
      return lastCopyWarning(onlyHere, chat)
    })
    const isAgreed =
      !warning ||
      (isShown() &&
        (await confirmDialog.confirmDestructive(
          t('storage.clear_chat_media'),
          warning,
          t('storage.clear_btn'),
        )))
    if (isAgreed) await whileBusy(() => clearMedia({ chat }))
    return isAgreed
  }

  return { usage, isUnknown, busy, loadStorageUsage, clearAll, clearChat }
}
