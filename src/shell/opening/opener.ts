import { type ShallowRef, shallowRef, watch } from 'vue'
import { errorMessageOf } from '@/base/errors'
import type { AvatarRow } from '@/storage/schema'
import { useNavigation } from '../navigation'
import type { NavScreen } from '../navigation/rules'

/** What the opener asks of the stores. */
export interface OpenerDeps {
  /** The identity to read the chat with; nothing before there is one. */
  boundAvatar(chatId: string): Promise<AvatarRow | null>
  currentAvatar(): AvatarRow | null
  /** Calls back once, as soon as there is an identity. Gives the end of the wait. */
  whenAvatar(callback: (avatar: AvatarRow) => void): () => void
  /** Makes the chat's identity the current one. */
  adoptBound(avatar: AvatarRow, chatId: string): Promise<void>
  /** The first opening of the page, which also connects. */
  connect(avatar: AvatarRow, chatId: string): Promise<void>
  select(avatar: AvatarRow, chatId: string): Promise<void>
  assignPane(chatId: string): void
  noteReading?(chatId: string): void
}

export interface OpeningFailure {
  chat: string
  reason: string
}

export interface OpeningState {
  failure: ShallowRef<OpeningFailure | null>
  /** The identity of the last opening. */
  openedWith: ShallowRef<AvatarRow | null>
}

export const createOpeningState = (): OpeningState => ({
  failure: shallowRef(null),
  openedWith: shallowRef(null),
})

/** The page's own; the main screen shows it. */
export const openingState = createOpeningState()

export interface ChatOpener extends OpeningState {
  show(chatId: string | undefined): Promise<void>
  noteFailure(chatId: string, error: unknown): void
}

/** Opens whatever chat is asked for last. */
export function createChatOpener(deps: OpenerDeps, state = createOpeningState()): ChatOpener {
  let target: string | undefined
  /** Raised by each new target: what an older one waited for is given up. */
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
    const isFirst = !hasConnected
    hasConnected = true
    try {
      if (!isFirst) return await deps.select(avatar, chatId)
      // It is adopted at once, and only then remembered: the chat does not wait for that.
      await Promise.all([isBound && deps.adoptBound(avatar, chatId), deps.connect(avatar, chatId)])
    } catch (error) {
      console.error(`[Навигация] Разговор ${chatId} не открылся:`, error)
      noteFailure(chatId, error)
    }
  }

  function noteFailure(chatId: string, error: unknown): void {
    state.failure.value = { chat: chatId, reason: errorMessageOf(error) ?? String(error) }
  }

  return { ...state, show, noteFailure }
}

/** Lets one opener follow the chat that the address names. */
export function installChatOpening(deps: OpenerDeps): ChatOpener {
  const opener = createChatOpener(deps, openingState)
  const { current } = useNavigation()
  watch(
    () => chatOf(current.value.screen),
    (chatId) => void opener.show(chatId),
    { immediate: true },
  )
  return opener
}

const chatOf = (screen: NavScreen): string | undefined =>
  screen.kind === 'list' || screen.kind === 'join' ? undefined : screen.chat

export type RouteOpenState = 'none' | 'open' | 'failed' | 'opening'

/** How the chat that the address names stands on the screen. */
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
  // The store shows a chat before it has come all the way.
  if (failure?.chat === routeChat) return 'failed'
  return routeChat === currentChat || shownChats.includes(routeChat) ? 'open' : 'opening'
}
