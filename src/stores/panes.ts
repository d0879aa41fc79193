import { type DeepReadonly, readonly, shallowReactive, shallowRef } from 'vue'
import { remember, rememberedJson } from '@/platform/memory'

export interface PanesState {
  /** The chat in each slot, or null. */
  panes: readonly (string | null)[]
  active: number
}

export interface PanesOptions {
  /** How many slots there are. */
  count?: number
  /** A chat that leaves the active slot moves to a free one, if there is one. */
  parkLeaving?: boolean
}

/** The slots of the main screen. The active one shows the open chat. */
export function createChatPanes() {
  const state = shallowReactive<PanesState>({ panes: [null], active: 0 })
  let count = 1
  let parkLeaving = false
  let key: string | undefined

  const activeChat = (): string | null => state.panes[state.active] ?? null

  function change(next: Partial<PanesState>): void {
    Object.assign(state, next)
    if (key) remember(key, JSON.stringify({ panes: state.panes, active: state.active }))
  }

  /** The slots with other chats in some of them. */
  const filled = (slots: Readonly<Record<number, string | null>>) =>
    state.panes.map((chat, index) => (index in slots ? slots[index]! : chat))

  function fitted(panes: PanesState['panes'], active: number): PanesState {
    const slots = Array.from({ length: count }, (_, index) => panes[index] ?? null)
    return { panes: slots, active: active < count ? active : 0 }
  }

  /** The first empty slot beside the active one, or -1. */
  const freeSlot = (): number =>
    state.panes.findIndex((chat, index) => !chat && index !== state.active)

  function assign(chatId: string): void {
    const { active, panes } = state
    const leaving = activeChat()
    if (leaving === chatId) return
    console.log('[ChatPanes] assign', chatId, active, leaving)
    const shownIn = panes.indexOf(chatId)
    const parkIn = shownIn < 0 && parkLeaving && leaving ? freeSlot() : shownIn
    change({ panes: filled({ ...(parkIn >= 0 && { [parkIn]: leaving }), [active]: chatId }) })
  }

  function activate(index: number): string | null {
    const chat = state.panes[index] ?? null
    if (chat && index !== state.active) change({ active: index })
    return chat
  }

  return {
    state: readonly(state) as DeepReadonly<PanesState>,
    get count(): number {
      return state.panes.length
    },
    get activeChatId(): string | null {
      return activeChat()
    },
    /** The other slots that hold a chat. */
    get otherIndices(): number[] {
      return state.panes.flatMap((chat, index) => (chat && index !== state.active ? [index] : []))
    },

    configure(options: PanesOptions): void {
      parkLeaving = options.parkLeaving ?? parkLeaving
      if (options.count === undefined) return
      count = Math.max(1, Math.floor(options.count))
      change(fitted(state.panes, state.active))
    },

    /** Shows what this person had open, and the chat that the address names. */
    load(userId: string, currentChatId?: string | null): void {
      key = `kiv-panes:${userId}`
      const { panes, active } = readState(rememberedJson(key))
      Object.assign(state, fitted(panes, active))
      console.log('[ChatPanes]', userId, state.panes, state.active, currentChatId)
      if (currentChatId) assign(currentChatId)
      change({})
    },

    /** Shows a chat in the active slot. */
    assign,
    /** Answers the chat of the slot; null, and nothing changes, when it has none. */
    activate,

    /** Activates the next slot that holds a chat. */
    next(): string | null {
      const { active, panes } = state
      const others = panes.map((_, step) => (active + step) % panes.length).slice(1)
      const found = others.find((index) => panes[index])
      return found === undefined ? null : activate(found)
    },

    /** Answers the slot that shows the chat now; null when there is only the active one. */
    placeBeside(chatId: string): number | null {
      const { active, panes } = state
      const shownIn = panes.indexOf(chatId)
      if (shownIn >= 0) return shownIn
      if (panes.length === 1) return null
      const free = freeSlot()
      const slot = free >= 0 ? free : active === 0 ? 1 : 0
      change({ panes: filled({ [slot]: chatId }) })
      return slot
    },

    /** Answers the chat of the slot that is active now. */
    close(index: number): { changedActive: boolean; chatId: string | null } {
      if (!(index in state.panes)) return { changedActive: false, chatId: null }
      const changedActive = index === state.active
      const panes = filled({ [index]: null })
      const left = panes.findIndex(Boolean)
      change({ panes, active: changedActive && left >= 0 ? left : state.active })
      return { changedActive, chatId: activeChat() }
    },

    /** The chat is gone. */
    drop(chatId: string): void {
      if (!state.panes.includes(chatId)) return
      change({ panes: state.panes.map((chat) => (chat === chatId ? null : chat)) })
    },

    clear(): void {
      key = undefined
      count = 1
      parkLeaving = false
      change({ panes: [null], active: 0 })
    },
  }
}

function readState(saved: unknown): PanesState {
  const { panes, active } = (saved ?? {}) as { panes?: unknown; active?: unknown }
  if (!Array.isArray(panes) || !panes.length) return { panes: [null], active: 0 }
  return {
    panes: panes.map((chat: unknown) => (typeof chat === 'string' ? chat : null)),
    active: Number.isInteger(active) && (active as number) in panes ? (active as number) : 0,
  }
}

/** The page's own. */
export const ChatPanes = createChatPanes()

/** The chats that are on the screen now. */
export const visibleChats = createVisibleChats()

function createVisibleChats() {
  const shown = shallowRef<readonly string[]>([])
  const set = (chats: readonly string[]): void => {
    const isSame =
      chats.length === shown.value.length && chats.every((chat, at) => chat === shown.value[at])
    if (!isSame) shown.value = [...chats]
  }
  return {
    get list(): readonly string[] {
      return shown.value
    },
    set,
    has: (chatId: string): boolean => shown.value.includes(chatId),
    clear: (): void => set([]),
  }
}
