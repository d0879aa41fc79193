import { onScopeDispose, watch } from 'vue'
import { watchOnce } from '@/shell/watch-once'
import { useAvatarStore } from '@/stores/avatar'
import { ChatPanes, visibleChats } from '@/stores/panes'
import type { ScreenContext } from './context'

/** Keeps the slots of the screen, of which one shows, and tells which chats are on it. */
export function usePanes(
  { store, routeChat, onJoinRoute }: ScreenContext,
  isChatShown: () => boolean,
): void {
  const avatars = useAvatarStore()
  ChatPanes.configure({ count: 2, parkLeaving: true })
  const stopWaiting = watchOnce(
    () => avatars.localUser,
    ({ id }) => ChatPanes.load(id, onJoinRoute.value ? undefined : routeChat.value),
  )

  watch(
    () => (isChatShown() && store.currentChat?.id) || undefined,
    (chatId) => visibleChats.set(chatId ? [chatId] : []),
    { immediate: true },
  )
  onScopeDispose(() => {
    stopWaiting()
    visibleChats.clear()
  })
}
