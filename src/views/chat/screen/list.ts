import { computed, nextTick, onScopeDispose, ref, watch } from 'vue'
import { setOpenListHandler } from '@/shell/navigation'
import {
  chatListKnown,
  closeListWhenChosen,
  closeOpenMenus,
  isSideMenuOpen,
  onAppMenuOpened,
  openListOnceAtStart,
  openSideMenu,
  settleSideMenus,
} from '@/shell/menus'
import { remembered } from '@/platform/memory'
import { useAvatarStore } from '@/stores/avatar'
import { CHATS_SEEN } from '@/stores/chat/list'
import type { ScreenContext } from './context'

/** A connection that is gone for less is no news. */
const OFFLINE_AFTER_MS = 5000

/** The list of chats beside the chat, or over it. */
export function useListColumn({ store, routeChat }: ScreenContext, isJoinCardShown: () => boolean) {
  const avatars = useAvatarStore()

  /** The last start of the page had chats. */
  const isExpected = remembered(CHATS_SEEN) === '1'
  /** Before the first identity there is nothing to list. It does not push a card aside later. */
  const isShown = computed<boolean>((before) =>
    before === false && isJoinCardShown()
      ? false
      : avatars.hasAvatars || (!avatars.isInitialized && isExpected),
  )

  const isOffline = ref(false)
  watch(
    () => store.isConnected,
    (isConnected, _, onCleanup) => {
      isOffline.value = false
      if (isConnected) return
      const timer = setTimeout(() => (isOffline.value = true), OFFLINE_AFTER_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )

  const open = () => openSideMenu('person')
  async function openUnasked(): Promise<void> {
    await nextTick() // the list may only just have become known
    await openSideMenu('app')
  }
  setOpenListHandler(open)
  const stops = [
    () => setOpenListHandler(),
    closeListWhenChosen({
      chosen: () => routeChat.value ?? '',
      close: closeOpenMenus,
      isOpen: isSideMenuOpen,
      settle: settleSideMenus,
      onOpened: onAppMenuOpened,
    }),
  ]
  if (!routeChat.value)
    stops.push(
      openListOnceAtStart({
        known: () =>
          chatListKnown({
            snapshotSeen: store.chatsSnapshotSeen,
            hasIdentity: avatars.hasAvatars,
            chats: store.chats.length,
          }),
        chosen: () => Boolean(routeChat.value ?? store.currentChat),
        open: openUnasked,
      }),
    )
  // Whoever goes back from a chat wants to see the others.
  watch(routeChat, (chatId) => {
    if (!chatId && store.chats.length) void openUnasked()
  })
  onScopeDispose(() => {
    for (const stop of stops) stop()
  })

  return {
    isShown,
    isAwaited: computed(() => isExpected && !store.chatsSnapshotSeen),
    showOfflineBanner: computed(() => isOffline.value && store.currentUser !== null),
    open,
  }
}
