import { useEventListener } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
import { currentIdentity } from '@/account/current-user'
import { closeOpenMenus } from '@/shell/menus'
import { isShellScreen, navigate, type NavEvent, useNavigation } from '@/shell/navigation'
import { isOverlayOpen } from '@/shell/navigation/overlays'
import type { NavSearch } from '@/shell/navigation/rules'
import { requestMessageJump, requestTimeJump } from '@/stores/jump-requests'

export type ScreenSearch = ReturnType<typeof useScreenSearch>

/** Keeps the search panel's text, scope and order in the URL, and opens its hits. */
export function useScreenSearch(openChat: () => string | undefined) {
  const { current } = useNavigation()
  /** The search that the URL names. Undefined while the panel is closed. */
  const panel = computed(() => {
    const { screen } = current.value
    return screen.kind === 'search' ? screen.search : undefined
  })
  const sidebarText = shallowRef('')

  // The router drops a navigation when the next one starts, so they run one after another.
  let navigating: Promise<unknown> = Promise.resolve()
  const go = (event: () => NavEvent | undefined) =>
    (navigating = navigating.then(() => {
      const due = event()
      return due && navigate(due)
    }))

  const change = (changes: Partial<NavSearch>) =>
    go(() => panel.value && { type: 'open-search', search: withoutBlanks(panel.value, changes) })

  async function open(query = panel.value?.query ?? '', scope?: 'chat' | 'all'): Promise<void> {
    const changes = { query, scope: scope === 'chat' && !openChat() ? '' : (scope ?? '') }
    await go(() => ({ type: 'open-search', search: withoutBlanks(panel.value, changes) }))
    await closeOpenMenus()
  }

  async function openMessage(chat: string, msg: string): Promise<void> {
    requestMessageJump(chat, msg)
    await go(() => ({ type: 'open-chat', chat, msg, from: 'search' }))
    await closeOpenMenus()
  }

  async function jumpToTime(micros: number): Promise<void> {
    const chat = openChat()
    if (!chat) return
    requestTimeJump(chat, micros)
    await go(() => ({ type: 'open-chat', chat, from: 'search' }))
  }

  useEventListener(window, 'keydown', (event: KeyboardEvent) => {
    const isShortcut = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'f'
    const isAvailable = currentIdentity() && isShellScreen(current.value.screen)
    if (!isShortcut || !isAvailable || isOverlayOpen()) return
    event.preventDefault()
    void open(undefined, event.shiftKey ? 'all' : 'chat')
  })

  return {
    panel,
    sidebarText,
    /** The words that timelines highlight. */
    highlightQuery: computed(() => panel.value?.query ?? sidebarText.value),
    open,
    change,
    close: () => go(() => panel.value && { type: 'close-search' }),
    openMessage,
    jumpToTime,
  }
}

/** Merges the changes into a search. An empty scope or order is left out of the URL. */
function withoutBlanks(search: NavSearch | undefined, changes: Partial<NavSearch>): NavSearch {
  const { query = '', scope, sort } = { ...search, ...changes }
  return { query, ...(scope && { scope }), ...(sort && { sort }) }
}
