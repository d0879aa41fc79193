import { useEventListener } from '@vueuse/core'
import { computed, onMounted, onScopeDispose, shallowRef, watch } from 'vue'
import { useRouter } from 'vue-router'
import { useSetting } from '@/account/use-setting'
import { logError } from '@/base/errors'
import { isOverlayOpen } from '@/shell/navigation/overlays'
import { watchOnce } from '@/shell/watch-once'
import { changeSettings } from '@/storage/settings/actions'
import { useAvatarStore } from '@/stores/avatar'
import { ChatPanes, visibleChats } from '@/stores/panes'
import type { MainScreenContext } from '../main-screen-context'

export interface ChatPanesDeps {
  /** Whether the window is wide enough for two panes. */
  isWide: () => boolean
  /** Whether chats are visible, rather than a card, a panel or the chat list in front of them. */
  isChatShown: () => boolean
  focusComposer: () => void
}

/** A pane on screen. `index` is its slot in `ChatPanes`. */
export interface ShownPane {
  index: number
  chatId: string | null
  isActive: boolean
}

export type ChatPanesController = ReturnType<typeof useChatPanes>

/** Decides which chat panes are on screen, and opens, switches and closes them. */
export function useChatPanes(screen: MainScreenContext, deps: ChatPanesDeps) {
  const { store, routeChat, composerChat, onJoinRoute, rowOf, chooseChat } = screen
  const { isWide, isChatShown, focusComposer } = deps
  const router = useRouter()
  const avatars = useAvatarStore()
  const savedSplitView = useSetting('splitView')
  /** Starts as it was last saved by any tab. After that, other tabs must not open chats in this one. */
  const splitView = shallowRef(false)

  ChatPanes.configure({ count: 2, parkLeaving: true })
  const stopWaiting = watchOnce(
    () => avatars.localUser,
    ({ id }) => {
      ChatPanes.load(id, onJoinRoute.value ? undefined : routeChat.value)
      splitView.value = savedSplitView.value
    },
  )

  const isSplit = computed(() => splitView.value && isWide() && store.currentChat !== null)
  const shown = computed<ShownPane[]>(() => {
    const { panes, active } = ChatPanes.state
    return isSplit.value
      ? panes.map((chatId, index) => ({ index, chatId, isActive: index === active }))
      : [{ index: active, chatId: composerChat.value ?? null, isActive: true }]
  })
  /** The chat in the inactive pane, while that pane is on screen. */
  const besideChat = computed(() =>
    isChatShown()
      ? (shown.value.find(({ isActive }) => !isActive)?.chatId ?? undefined)
      : undefined,
  )

  // Started on mount, because `isChatShown` may itself depend on `isSplit`.
  onMounted(() => {
    watch(
      () => (isChatShown() ? shown.value.flatMap(({ chatId }) => chatId ?? []) : []),
      visibleChats.set,
      { immediate: true },
    )
    watch([besideChat, () => store.chatsSnapshotSeen], openBesideChat, { immediate: true })
  })
  onScopeDispose(() => {
    stopWaiting()
    visibleChats.clear()
  })

  function openBesideChat(): void {
    const chatId = besideChat.value
    if (!chatId || !store.chatsSnapshotSeen) return
    // The saved panes can name a chat that was deleted while this page was closed.
    if (!rowOf(chatId)) return ChatPanes.drop(chatId)
    store.openChatPassive(chatId).catch(logError('[ChatView] The second pane did not open:'))
  }

  async function setSplitView(isOn: boolean): Promise<void> {
    splitView.value = isOn
    if (savedSplitView.value !== isOn) await changeSettings({ splitView: isOn })
  }

  async function activate(index: number): Promise<void> {
    const chatId = index !== ChatPanes.state.active && ChatPanes.activate(index)
    if (chatId) await chooseChat(chatId)
  }

  async function openBeside(chatId: string): Promise<void> {
    const index = store.currentChat && isWide() ? ChatPanes.placeBeside(chatId) : null
    if (index === null) await chooseChat(chatId)
    else {
      await setSplitView(true)
      await activate(index)
    }
    focusComposer()
  }

  async function close(index: number): Promise<void> {
    const { changedActive, chatId } = ChatPanes.close(index)
    if (changedActive) await (chatId ? chooseChat(chatId) : router.push('/'))
    await setSplitView(false)
    focusComposer()
  }

  // Captured, so that the timeline does not move the focus to its own tab stops first.
  useEventListener(window, 'keydown', switchOnTab, { capture: true })

  function switchOnTab(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey } = event
    if (key !== 'Tab' || ctrlKey || metaKey || altKey || !besideChat.value) return
    const focused = document.activeElement
    if (isOverlayOpen() || (focused !== document.body && !focused?.closest('#main-content'))) return
    const chatId = ChatPanes.next()
    if (!chatId) return
    event.preventDefault()
    event.stopPropagation()
    void chooseChat(chatId).then(focusComposer)
  }

  return { isSplit, shown, besideChat, activate, openBeside, close, focusComposer }
}
