/*
 * Carries out what a user can do about disk space: free it, delete files that only this device
 * holds, clear a chat's retention, or set a budget. The actions share one helper, which turns a
 * failure into a toast and reports a change whether or not the action worked. Only the deletion of
 * last copies asks first, and declining it reports nothing.
 */
import type { ChatSpaceUsage } from '@/files/space/types'
import { useByteFormatter } from '@/locales/byte-format'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { caughtWords, RefusedError } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { useChatStore } from '@/stores/chat'
import { useSpaceStore } from '@/stores/space'
import { escapeHtml } from '@/text/escape-html'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { showOutcome } from '@/shell/dialogs/toast'
import { useStoredChatTitles } from './use-stored-chat-titles'

/** Returns the actions that free or limit disk space. `onChanged` is called after each of them. */
export function useSpaceActions(onChanged: () => void) {
  const space = useSpaceStore()
  const store = useChatStore()
  const { t } = useInterfaceLanguage()
  const { formatBytes } = useByteFormatter()

  const titleOf = useStoredChatTitles()
  const chatName = (chat: string) =>
    shortLabel(titleOf(chat) || t('space.breakdown.unknown_chat'), NAME_MAX_CHARS)

  // Does not pass on an error of the action, so callers learn of a failure only from the toast.
  async function attempt(failureKey: string, action: () => Promise<unknown>): Promise<void> {
    try {
      await action()
    } catch (error) {
      showOutcome('danger', caughtWords(error, t, failureKey))
    }
    onChanged()
  }

  const freeUp = () =>
    attempt('storage.clear_failed', async () => {
      const { bytes, short } = await space.reclaim(space.view?.recoverable ?? 0)
      const size = formatBytes(bytes)
      // The view is read again after reclaim. If reclaim fell short and 5 MB are still
      // recoverable, keptBytes becomes 5 MB and the toast names just the freed size. If nothing is
      // left to recover, keptBytes is 0 and the toast says that the space was partly freed.
      space.keptBytes = short > 0 ? (space.view?.recoverable ?? 0) : 0
      if (short <= 0) return showOutcome('success', t('space.freed', { size }))
      showOutcome('warning', t(space.keptBytes ? 'space.freed' : 'space.freed_partly', { size }))
    })

  async function removeOnlyHere({ chat, count, bytes }: ChatSpaceUsage): Promise<void> {
    const named = { chat: escapeHtml(chatName(chat)), count, size: formatBytes(bytes) }
    const isAgreed = await confirmDialog.confirmDestructive(
      t('space.breakdown.drop_header'),
      // A local node does not count the files.
      t(`space.breakdown.${count ? 'drop_message' : 'drop_uncounted'}`, named, count),
      t('space.breakdown.drop'),
    )
    if (!isAgreed) return
    await attempt('storage.clear_failed', async () => {
      const size = formatBytes(await space.dropOnlyHere(chat))
      showOutcome('success', t('space.freed', { size }))
    })
  }

  const dropKeepForever = (chat: string) =>
    attempt('settings.save_failed', async () => {
      // A chat without a row is skipped silently, but onChanged still runs.
      if (!store.rowOf(chat)) return
      const answer = await store.facade.command('chat.retention', { chat, clear: true })
      // Throwing hands the refusal to the catch in attempt, which words it, and skips the reload.
      if (!answer.ok) throw new RefusedError(answer)
      await space.load()
    })

  // A budget of 0 is passed on as null.
  const setBudget = (bytes: number) =>
    attempt('settings.save_failed', () => space.setBudget(bytes || null))

  return { chatName, freeUp, removeOnlyHere, dropKeepForever, setBudget }
}
