import { computed, nextTick, onScopeDispose, ref, watch } from 'vue'
import { setOpenListHandler, useNavigation } from '@/shell/navigation'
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
import { nodeFacade } from '@/client/node/current-node'
import { readLocalStorage } from '@/platform/local-storage'
import { useAvatarStore } from '@/stores/avatar'
import { CHATS_SEEN_KEY } from '@/stores/chat/chat-list'
import { useNodeAway } from '@/stores/use-node-away'
import type { MainScreenContext } from './main-screen-context'

/** Shorter disconnects don't show the offline banner. */
const OFFLINE_AFTER_MS = 5000

/**
 * Controls the chat list: when it is shown, when it opens as an overlay, and its offline banner.
 */
export function useChatListColumn(
  { store, routeChat }: MainScreenContext,
  isJoinCardShown: () => boolean,
) {
  const avatars = useAvatarStore()

  /** Whether there were chats the last time the page was loaded. */
  const isExpected = readLocalStorage(CHATS_SEEN_KEY) === '1'
  /**
   * The list is hidden until there is an identity, and does not appear while the join card is
   * showing.
   */
  const isShown = computed<boolean>((before) =>
    before === false && isJoinCardShown()
      ? false
      : avatars.hasAvatars || (isExpected && (!avatars.isInitialized || avatars.identityPending)),
  )

  const hasNode = nodeFacade() !== null
  const isNodeAway = useNodeAway()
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
  async function openAutomatically(): Promise<void> {
    await nextTick() // The list may not be rendered yet.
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
  const { settingsSection } = useNavigation()
  if (!routeChat.value)
    stops.push(
      openListOnceAtStart({
        known: () =>
          chatListKnown({
            snapshotSeen: store.chatsSnapshotSeen,
            hasIdentity: avatars.hasAvatars,
            chats: store.chats.length,
          }),
        chosen: () => Boolean(routeChat.value ?? store.currentChat ?? settingsSection.value),
        open: openAutomatically,
      }),
    )
  // Going back from a chat opens the chat list.
  watch(routeChat, (chatId) => {
    if (!chatId && !settingsSection.value && store.chats.length) void openAutomatically()
  })
  onScopeDispose(() => {
    for (const stop of stops) stop()
  })

  return {
    isShown,
    isAwaited: computed(() => (isExpected || hasNode) && !store.chatsSnapshotSeen),
    showOfflineBanner: computed(
      () => (isOffline.value || isNodeAway.value) && store.currentUser !== null,
    ),
    open,
  }
}
