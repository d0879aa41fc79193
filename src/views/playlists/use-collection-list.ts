/*
 * Keeps a live copy of one collection's items and runs the changes to it with shared error
 * handling. A watch on the chat facade fills `items`; the change functions go through the
 * collections client and leave `items` alone, so a change shows once the watch reports it. The
 * watch ends with the effect scope in which the function was called.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { type CollectionItem, itemsOf } from '@/client/collections-client'
import type { CollectionRef } from '@/client/contract/types'
import { translate } from '@/locales'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { useChatStore } from '@/stores/chat'
import { escapeHtml } from '@/text/escape-html'
import { playListWithToast, type PlayListOptions, tracksOfItems } from './play-track-list'
import { useCollectionPicker } from './use-collection-picker'

/** Follows the items of one list, and offers what can be done to it. Failures are shown in toasts. */
export function useCollectionList(list: CollectionRef) {
  const { chat } = list
  const { lists, showError } = useCollectionPicker()

  /** Undefined while the items are loading. */
  const items = shallowRef<readonly CollectionItem[]>()
  // If setting up the watch throws, the error is shown and nothing here fills `items`.
  try {
    onScopeDispose(
      useChatStore().facade.watch(
        'collection',
        { chat, owner: list.owner, name: list.name },
        ({ values }) => (items.value = itemsOf(values)),
        { origin: 'auto' },
      ),
    )
  } catch (error) {
    showError(error)
  }

  // Resolves to false instead of rejecting, so callers need no catch of their own. The change
  // comes as a function so that a synchronous throw, such as one from `lists()`, is caught too.
  async function tryTo(change: () => Promise<void>): Promise<boolean> {
    try {
      await change()
      return true
    } catch (error) {
      showError(error)
      return false
    }
  }

  /** Moves the item at an index up (-1) or down (1) by one place. */
  async function move(index: number, step: -1 | 1): Promise<void> {
    // Beyond either end, or while the items are loading, one of the two is undefined and the move
    // is dropped.
    const [item, other] = [items.value?.[index], items.value?.[index + step]]
    if (!item || !other) return
    // The target is a neighbour's key, not an index: with items a, b, c, moving index 2 by -1 puts
    // c before b.
    const anchor = step < 0 ? { before: other.key } : { after: other.key }
    await tryTo(() => lists().move(chat, list, item.key, anchor))
  }

  async function editCaption({ key, caption = '' }: CollectionItem): Promise<void> {
    const text = await confirmDialog.prompt(translate('collections.caption'), {
      defaultValue: caption,
    })
    // Only null stops the change. An empty text is sent as an empty caption, whereas `rename`
    // drops a blank title.
    if (text !== null) await tryTo(() => lists().setCaption(chat, list, key, text.trim()))
  }

  async function rename(title: string): Promise<void> {
    const text = await confirmDialog.prompt(translate('collections.rename'), {
      defaultValue: title,
    })
    if (text?.trim()) await tryTo(() => lists().rename(chat, list, text.trim()))
  }

  /** Returns whether the list was deleted. */
  async function askToDelete(title: string): Promise<boolean> {
    const isSure = await confirmDialog.confirmDestructive(
      translate('collections.delete_list'),
      escapeHtml(translate('collections.delete_list_message', { title })),
    )
    return isSure && tryTo(() => lists().deleteList(chat, list))
  }

  // Items that are still loading count as an empty list. `node` follows the spread, so the
  // caller's options cannot replace it.
  const play = (options: PlayListOptions = {}): Promise<boolean> =>
    tryTo(() =>
      playListWithToast(tracksOfItems(items.value ?? [], chat), { ...options, node: list }),
    )

  return {
    items,
    move,
    editCaption,
    remove: ({ key }: CollectionItem) => tryTo(() => lists().removeItem(chat, list, key)),
    rename,
    askToDelete,
    play,
  }
}
