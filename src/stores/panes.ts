import { type DeepReadonly, readonly, shallowReactive, shallowRef } from 'vue'
import { writeLocalStorage, readLocalStorageJson } from '@/platform/local-storage'

export interface PanesState {
  /** The chat id in each slot, or null for an empty slot. */
  panes: readonly (string | null)[]
  active: number
}

export interface PanesOptions {
  /** The number of slots. */
  count?: number
  /** Whether a chat displaced from the active slot moves to a free slot, if there is one. */
  parkLeaving?: boolean
}

/** Manages the chat panes (slots) of the main screen. The active slot shows the open chat. */
export function createChatPanes() {
  const state = shallowReactive<PanesState>({ panes: [null], active: 0 })
  let count = 1
  let parkLeaving = false
  let key: string | undefined

  const activeChat = (): string | null => state.panes[state.active] ?? null

  function change(next: Partial<PanesState>): void {
    Object.assign(state, next)
    if (key) writeLocalStorage(key, JSON.stringify({ panes: state.panes, active: state.active }))
  }

  /** Returns a copy of the slots with the given ones replaced. */
  const filled = (slots: Readonly<Record<number, string | null>>) =>
    state.panes.map((chat, index) => (index in slots ? slots[index]! : chat))

  function fitted(panes: PanesState['panes'], active: number): PanesState {
    const slots = Array.from({ length: count }, (_, index) => panes[index] ?? null)
    return { panes: slots, active: active < count ? active : 0 }
  }

  /** Returns the first empty slot other than the active one, or -1. */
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
    /** Indices of the inactive slots that hold a chat. */
    get otherIndices(): number[] {
      return state.panes.flatMap((chat, index) => (chat && index !== state.active ? [index] : []))
    },

    configure(options: PanesOptions): void {
      parkLeaving = options.parkLeaving ?? parkLeaving
      if (options.count === undefined) return
      count = Math.max(1, Math.floor(options.count))
      change(fitted(state.panes, state.active))
    },

    /** Restores the user's saved panes, then shows `currentChatId` in the active slot. */
    load(userId: string, currentChatId?: string | null): void {
      key = `kiv-panes:${userId}`
      const { panes, active } = readState(readLocalStorageJson(key))
      Object.assign(state, fitted(panes, active))
      console.log('[ChatPanes]', userId, state.panes, state.active, currentChatId)
      if (currentChatId) assign(currentChatId)
      change({})
    },

    /** Shows a chat in the active slot. */
    assign,
    /**
     * Activates a slot and returns its chat. For an empty slot, returns null and changes nothing.
     */
    activate,

    /** Activates the next slot that holds a chat. */
    next(): string | null {
      const { active, panes } = state
      const others = panes.map((_, step) => (active + step) % panes.length).slice(1)
      const found = others.find((index) => panes[index])
      return found === undefined ? null : activate(found)
    },

    /**
     * Shows a chat in an inactive slot unless it is already shown. Returns its slot, or null if
     * there is no other slot.
     */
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

    /** Empties a slot. The result holds the chat in the slot that is active afterwards. */
    close(index: number): { changedActive: boolean; chatId: string | null } {
      if (!(index in state.panes)) return { changedActive: false, chatId: null }
      const changedActive = index === state.active
      const panes = filled({ [index]: null })
      const left = panes.findIndex(Boolean)
      change({ panes, active: changedActive && left >= 0 ? left : state.active })
      return { changedActive, chatId: activeChat() }
    },

    /** Removes a deleted chat from all slots. */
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

/** The page's shared panes. */
export const ChatPanes = createChatPanes()

/** The ids of the chats currently on screen. */
export const visibleChats = createVisibleChats()

/** Whether a chat is on screen in the active pane, so that its files may open the media viewer. */
export const isChatInFront = (chatId: string): boolean =>
  visibleChats.has(chatId) && ChatPanes.activeChatId === chatId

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
