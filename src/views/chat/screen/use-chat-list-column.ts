import { computed, nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import { useRoute } from 'vue-router'
import { sleep } from '@/base/sleep'
import { setOpenListHandler, useNavigation } from '@/shell/navigation'
import { isPageCovered } from '@/shell/navigation/overlays'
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
import { readLocalStorage } from '@/platform/local-storage'
import { useAvatarStore } from '@/stores/avatar'
import { CHATS_SEEN_KEY } from '@/stores/chat/chat-list'
import { useKnockRequests } from '@/stores/knocks/knock-requests'
import { useNodeAway } from '@/stores/node/use-node-away'
import { useNodeGateNeeds } from '@/stores/node/use-node-gate-needs'
import type { MainScreenContext } from './main-screen-context'

const FIRST_CHAT_WAIT_MS = 1000

/**
 * Controls the chat list: when it is shown, when it opens as an overlay, and its offline banner.
 */
export function useChatListColumn(
  { store, routeChat, isConnectionLost }: MainScreenContext,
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

  const isNodeAway = useNodeAway()

  /** False once the list has opened, or something else was there to show. */
  const isStarting = shallowRef(true)
  async function open(): Promise<void> {
    await openSideMenu('person')
    isStarting.value = false
  }
  async function openAutomatically(): Promise<void> {
    await nextTick() // The list may not be rendered yet.
    await openSideMenu('app')
    isStarting.value = false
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
  const { current, settingsSection } = useNavigation()
  const route = useRoute()
  const isChosen = () => Boolean(routeChat.value ?? store.currentChat ?? settingsSection.value)
  /** Whether the user had no chats yet. The first one is usually opened right after it appears. */
  let wasEmpty = false
  /** Undefined without a local node. With one, only the node can tell whether there are chats. */
  const { state: nodeState } = useNodeGateNeeds()
  const isAwaited = computed(
    () => (isExpected || nodeState.value !== undefined) && !store.chatsSnapshotSeen,
  )
  async function openUnlessChosen(): Promise<void> {
    if (wasEmpty) await sleep(FIRST_CHAT_WAIT_MS)
    if (!isChosen()) await openAutomatically()
  }
  if (!routeChat.value)
    stops.push(
      watch(
        () => store.chatsSnapshotSeen && !store.chats.length,
        (isEmpty) => (wasEmpty ||= isEmpty),
        { immediate: true, flush: 'sync' },
      ),
      openListOnceAtStart({
        // A page may cover the main screen, such as that of a "write me" link.
        known: () =>
          route.name === 'chat' &&
          chatListKnown({
            snapshotSeen: store.chatsSnapshotSeen,
            hasIdentity: avatars.hasAvatars,
            chats: store.chats.length,
          }),
        chosen: isChosen,
        open: openUnlessChosen,
      }),
    )
  watch(
    () => isChosen() || (store.chatsSnapshotSeen && !store.chats.length),
    (hasOther) => hasOther && (isStarting.value = false),
    { immediate: true, flush: 'sync' },
  )
  // Going back from a chat opens the chat list. So does going back from what the list itself had opened,
  // such as the settings, even if the user has no chats.
  const isCovered = () => ['playlist', 'search', 'settings'].includes(current.value.screen.kind)
  const isReturning = shallowRef(false)
  watch([routeChat, isCovered], async ([chatId, isHidden], [, wasHidden]) => {
    if (chatId || isHidden || !(wasHidden || store.chats.length)) return
    isReturning.value = true
    await openAutomatically()
    isReturning.value = false
  })
  // Without chats, a narrow window shows the welcome card, which does not tell of requests.
  const { requests } = useKnockRequests()
  const isRequestHidden = () =>
    requests.value.length > 0 &&
    store.chatsSnapshotSeen &&
    !store.chats.length &&
    !isChosen() &&
    route.name === 'chat' &&
    !isPageCovered()
  watch(
    isRequestHidden,
    async (isHidden) => {
      if (!isHidden) return
      // The page or dialog that covered the main screen may still be closing.
      await sleep(FIRST_CHAT_WAIT_MS)
      if (isRequestHidden()) await openAutomatically()
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    for (const stop of stops) stop()
  })

  return {
    isShown,
    isAwaited,
    /** Whether a narrow window is about to show the list, at the start or after Back. */
    isAboutToOpen: computed(
      () => isReturning.value || (isStarting.value && (isAwaited.value || store.chats.length > 0)),
    ),
    showOfflineBanner: computed(() => isNodeAway.value || isConnectionLost.value),
    open,
  }
}
