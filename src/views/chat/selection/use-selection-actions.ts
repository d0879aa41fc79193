/*
 * Works on the part of the shared `MessageSelection` that belongs to one chat. The count of
 * deletable messages comes from rows already known and follows the selection without fetching,
 * whereas copying and deleting first load the rows through `loadMessages`, which can fetch those
 * outside the loaded window. Copying clears the selection only if it succeeded, deleting once
 * every message has been tried.
 */
import { computed, watch } from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { askBeforeLeaving } from '@/shell/ask-before-leaving'
import { copyWithToast } from '@/shell/dialogs/clipboard'
import { useConfirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import { useChatStore } from '@/stores/chat'
import { identityIn } from '@/stores/chat/identity-in'
import { useOwnStanding } from '@/stores/chat/use-own-standing'
import { MessageSelection } from '@/stores/message-selection'
import { useBusy } from '@/stores/use-busy'
import { shownFileName } from '@/text/shown-file-name'
import { loadedMessage } from '@/stores/chat/loaded-messages'
import { readAttachedFiles } from '../../messages/files/attached-files'
import { isOwnMessage } from '../../messages/rules/is-own-message'
import { mayDeleteMessage } from '../../messages/rules/refused-posts'
import { messagesAsPlainText } from '../../messages/selection/messages-as-plain-text'
import { usePersonName } from '../../people/person-name'
import { loadMessages } from './load-messages'

/** Copies and deletes the selected messages of a chat. */
export function useSelectionActions(chatId: string) {
  const store = useChatStore()
  const { t } = useInterfaceLanguage()
  const { confirmDestructive } = useConfirmDialog()
  const { personName } = usePersonName()
  const { busy, whileBusy } = useBusy()
  const standing = useOwnStanding(() => chatId)

  /** The selected rows. One that has left the loaded window keeps its last known state. */
  const selected = computed<MessageRow[]>((before = []) => {
    // Vue passes the previous result to the getter, which serves as the memory here. If `m1` was
    // selected while loaded and then left the window, `loadedMessage` finds nothing and the row
    // from the last run is used. An id that was never seen loaded adds no row.
    const known = new Map(before.map((row) => [row.id, row]))
    return MessageSelection.idsIn(chatId).flatMap(
      (id) => loadedMessage(chatId, id) ?? known.get(id) ?? [],
    )
  })
  // A message that is deleted meanwhile loses its checkbox, so it must not stay selected.
  watch(selected, (rows) => {
    const deleted = rows.filter(({ isDeleted }) => isDeleted).map(({ id }) => id)
    MessageSelection.deselect(chatId, deleted)
  })

  function isOwn(message: MessageRow): boolean {
    const { id: currentUserId, did: currentUserDid } = identityIn(chatId) ?? {}
    return isOwnMessage(message, { currentUserId, currentUserDid })
  }

  // The status counts as well as the author: a former co-author may still delete an own post that
  // is pending, but not one that was sent.
  function mayDelete(message: MessageRow): boolean {
    const { isCreator } = standing.value
    const { status } = message
    return mayDeleteMessage(standing.value, { isOwn: isOwn(message), isCreator, status })
  }

  // Reads the ids when an action starts, not when the composable is set up.
  const loadSelected = () => loadMessages(store.facade, chatId, MessageSelection.idsIn(chatId))

  function clear(): void {
    // The selection may belong to another chat by the time an action ends, and that one must be
    // left alone.
    if (MessageSelection.isActiveFor(chatId)) MessageSelection.clear()
  }

  /** Returns a message's id with the names of its files by their ids. */
  async function fileNames(message: MessageRow) {
    // Unreadable attachments only cost their names; the text is copied all the same.
    const files = await readAttachedFiles(message).catch(() => [])
    return [message.id, new Map(files.map(({ id, name }) => [id, shownFileName(name)]))] as const
  }

  async function copy(): Promise<void> {
    const messages = await loadSelected()
    if (!messages.length) return
    // Names are collected up front, because the callback below has to return them synchronously.
    const names = new Map(await Promise.all(messages.map(fileNames)))
    const text = messagesAsPlainText(
      messages,
      (senderId) => personName(chatId, senderId),
      t,
      (fileId, messageId) => names.get(messageId)?.get(fileId),
    )
    const copied = t('chat.selection.copied', { count: messages.length })
    // After a failed copy the messages stay selected, so the user can try again.
    if (await copyWithToast(text, copied, t('chat.selection.copy_failed'))) clear()
  }

  async function remove(): Promise<void> {
    // These rows are held through the dialog and the loop. What is confirmed is therefore what
    // gets deleted, even if the selection or the loaded chat changes meanwhile.
    const loaded = await loadSelected()
    const messages = loaded.filter(mayDelete)
    // A former co-author's own posts stay as well, but are not somebody else's.
    const foreign = loaded.filter((message) => !mayDelete(message) && !isOwn(message))
    // If nothing may be deleted, no dialog opens and the selection stays.
    if (!messages.length || !(await confirmDeletion(messages.length, foreign.length))) return

    let failed = 0
    // If the page closed now, nothing would say which of them are still there.
    const stopAsking = askBeforeLeaving()
    // Deletes one message after another and catches each failure separately. If the second of
    // three fails, the third is still tried, and the toast reports 1 failure instead of 3
    // deletions.
    for (const { id } of messages)
      await store.deleteMessage(id, chatId).catch((error: unknown) => {
        failed++
        console.warn(`[ChatView] Message ${id} was not deleted:`, error)
      })
    // Reached after failed deletions too, since each rejection is caught inside the loop.
    stopAsking()
    clear()
    if (failed) showOutcome('danger', t('chat.selection.delete_failed', { count: failed }))
    else showOutcome('success', t('chat.selection.deleted', { count: messages.length }))
  }

  const confirmDeletion = (count: number, foreign: number): Promise<boolean> =>
    confirmDestructive(
      t('chat.selection.delete_confirm', { count }),
      foreign ? t('chat.selection.delete_skipped', { count: foreign }) : '',
      undefined,
      { testId: 'selection-delete-confirm' },
    )

  return {
    busy,
    deletableCount: computed(() => selected.value.filter(mayDelete).length),
    // `busy` covers the whole action, including the loading and, for `remove`, the time the dialog
    // is open.
    copy: () => whileBusy(copy),
    remove: () => whileBusy(remove),
  }
}
