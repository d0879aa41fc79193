/*
 * Loads the panes once the local user is known, and mirrors the id of the chat on screen into
 * shared state until the scope ends.
 */
import { onScopeDispose, watch } from 'vue'
import { watchOnce } from '@/shell/watch-once'
import { useAvatarStore } from '@/stores/avatar'
import { ChatPanes, visibleChats } from '@/stores/panes'
import type { MainScreenContext } from './main-screen-context'

/** Sets up the chat panes, of which one is visible, and keeps `visibleChats` up to date. */
export function useChatPanes(
  { store, routeChat, onJoinRoute }: MainScreenContext,
  isChatShown: () => boolean,
): void {
  const avatars = useAvatarStore()
  ChatPanes.configure({ count: 2, parkLeaving: true })
  const stopWaiting = watchOnce(
    () => avatars.localUser,
    ({ id }) => ChatPanes.load(id, onJoinRoute.value ? undefined : routeChat.value),
  )

  // A hidden chat and a missing one both give undefined, so going from one to the other sets
  // nothing anew.
  watch(
    () => (isChatShown() && store.currentChat?.id) || undefined,
    (chatId) => visibleChats.set(chatId ? [chatId] : []),
    { immediate: true },
  )
  // `visibleChats` outlives this scope, so the last id would otherwise stay in it.
  onScopeDispose(() => {
    stopWaiting()
    visibleChats.clear()
  })
}
