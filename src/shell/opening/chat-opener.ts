import { tryOnScopeDispose } from '@vueuse/core'
import { type ShallowRef, shallowRef, watch } from 'vue'
import { translate } from '@/locales'
import { reasonWords } from '@/locales/refusal-words'
import type { AvatarRow } from '@/storage/schema'
import { useNavigation } from '../navigation'
import type { NavScreen } from '../navigation/rules'

/** The store operations that the chat opener depends on. */
export interface ChatOpenerDeps {
  /** Returns the identity bound to the chat, or null if there is none. */
  boundAvatar(chatId: string): Promise<AvatarRow | null>
  currentAvatar(): AvatarRow | null
  /** Calls back once, as soon as there is an identity. Returns a function that cancels the wait. */
  whenAvatar(callback: (avatar: AvatarRow) => void): () => void
  /** Switches to the identity bound to the chat. */
  adoptBound(avatar: AvatarRow, chatId: string): Promise<void>
  /** Opens the first chat after page load, which also connects. */
  connect(avatar: AvatarRow, chatId: string): Promise<void>
  select(avatar: AvatarRow, chatId: string): Promise<void>
  /** Whether the chat is in the chat list. It is read reactively. */
  isListed(chatId: string): boolean
  assignPane(chatId: string): void
  noteReading?(chatId: string): void
}

export interface OpeningFailure {
  chat: string
  /** Words for the user. */
  reason: string
}

export interface OpeningState {
  failure: ShallowRef<OpeningFailure | null>
  /** The identity with which a chat was last opened. */
  openedWith: ShallowRef<AvatarRow | null>
}

export const createOpeningState = (): OpeningState => ({
  failure: shallowRef(null),
  openedWith: shallowRef(null),
})

/** The page's shared opening state, displayed by the main screen. */
export const openingState = createOpeningState()

export interface ChatOpener extends OpeningState {
  show(chatId: string | undefined): Promise<void>
  noteFailure(chatId: string, error: unknown): void
}

/** Creates an opener that opens the most recently requested chat and abandons earlier requests. */
export function createChatOpener(deps: ChatOpenerDeps, state = createOpeningState()): ChatOpener {
  let target: string | undefined
  /** Incremented for each new target, so that an older request can tell it was superseded. */
  let turn = 0
  let hasConnected = false
  let stopWaiting = (): void => {}

  async function show(chatId: string | undefined): Promise<void> {
    if (state.failure.value?.chat !== chatId) state.failure.value = null
    if (chatId === target) return
    target = chatId
    const own = ++turn
    stopWaiting()
    if (!chatId) return

    deps.assignPane(chatId)
    deps.noteReading?.(chatId)
    try {
      const bound = await deps.boundAvatar(chatId)
      if (own !== turn) return
      const avatar = bound ?? deps.currentAvatar()
      if (avatar) return await open(avatar, chatId, Boolean(bound))
    } catch (error) {
      if (own === turn) noteFailure(chatId, error)
      return
    }
    console.log(`[Навигация] Личности для разговора ${chatId} ещё нет, ждём её`)
    stopWaiting = deps.whenAvatar((avatar) => void open(avatar, chatId, false))
  }

  async function open(avatar: AvatarRow, chatId: string, isBound: boolean): Promise<void> {
    state.openedWith.value = avatar
    const connects = !hasConnected
    hasConnected = true
    // The screen must show the identity that will write in the chat.
    const adopts = isBound && (connects || deps.currentAvatar()?.id !== avatar.id)
    try {
      // The identity switches immediately; opening does not have to wait until that is persisted.
      await Promise.all([
        adopts && deps.adoptBound(avatar, chatId),
        connects ? deps.connect(avatar, chatId) : deps.select(avatar, chatId),
      ])
    } catch (error) {
      console.error(`[Навигация] Разговор ${chatId} не открылся:`, error)
      noteFailure(chatId, error)
    }
  }

  function noteFailure(chatId: string, error: unknown): void {
    state.failure.value = { chat: chatId, reason: reasonWords(error, translate) }
  }

  return { ...state, show, noteFailure }
}

/** Creates a chat opener and makes it follow the chat in the URL. */
export function installChatOpening(deps: ChatOpenerDeps): ChatOpener {
  const opener = createChatOpener(deps, openingState)
  const { current } = useNavigation()
  watch(
    () => chatOf(current.value.screen),
    (chatId) => void opener.show(chatId),
    { immediate: true },
  )
  // A chat that was missing may be joined later, in another tab or on another device.
  watch(
    () => {
      const { chat } = opener.failure.value ?? {}
      return chat !== undefined && !deps.isListed(chat) ? chat : undefined
    },
    (_, missing) => {
      if (!missing || opener.failure.value?.chat !== missing) return
      void opener.show(undefined)
      void opener.show(missing)
    },
  )
  // An opening that is still under way must not outlive the scope that installed the opener.
  tryOnScopeDispose(() => void opener.show(undefined))
  return opener
}

const chatOf = (screen: NavScreen): string | undefined =>
  screen.kind === 'list' || screen.kind === 'join' ? undefined : screen.chat

export type RouteOpenState = 'none' | 'open' | 'failed' | 'opening'

/** Returns whether the chat in the URL is open, still opening, or failed to open. */
export function routeChatOpenState({
  routeChat,
  currentChat,
  failure,
  shownChats = [],
}: {
  routeChat: string | undefined
  currentChat: string | undefined
  failure: OpeningFailure | null
  shownChats?: readonly string[]
}): RouteOpenState {
  if (!routeChat) return 'none'
  // Check for failure first: the store sets the current chat before opening has finished.
  if (failure?.chat === routeChat) return 'failed'
  return routeChat === currentChat || shownChats.includes(routeChat) ? 'open' : 'opening'
}
