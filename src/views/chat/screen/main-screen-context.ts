import type { ComputedRef, Ref } from 'vue'
import type { ChatRow } from '@/client/contract/types'
import type { RouteOpenState } from '@/shell/opening/chat-opener'
import type { useChatStore } from '@/stores/chat'
import type { PeopleDialogs } from '../../people/use-people-dialogs'
import type { ChatDialogs } from './use-chat-dialogs'
import type { ScreenSearch } from './use-screen-search'
import type { Forwarding } from '../selection/use-forwarding'

/** State and helpers shared by the main screen's composables. */
export interface MainScreenContext {
  store: ReturnType<typeof useChatStore>
  /** Whether this device has had no connection for a while. */
  isConnectionLost: Readonly<Ref<boolean>>

  // ── From the URL ──
  routeChat: ComputedRef<string | undefined>
  /** The message to scroll to when the chat opens. */
  routeMessage: ComputedRef<string | undefined>
  onJoinRoute: ComputedRef<boolean>

  // ── The open chat ──
  openState: ComputedRef<RouteOpenState>
  /** The chat that the composer writes to: the one in the URL, or else the open one. */
  composerChat: ComputedRef<string | undefined>
  /** "ok" when a relay serves the open chat, otherwise the problem, such as "pool-missing". */
  routeState: Readonly<Ref<string>>
  /** Text explaining why sending is blocked while the chat is not open yet. */
  sendHold: ComputedRef<string | undefined>
  rowOf: (chatId: string | undefined) => ChatRow | undefined

  /** Returns a user's display name in a chat. `id` is an avatar id or a DID. */
  nameOf: (chatId: string | undefined, id: string | undefined, fallback?: string) => string
  people: PeopleDialogs
  chatDialogs: ChatDialogs
  forwarding: Forwarding
  search: ScreenSearch
  /** Opens a chat and closes the chat list if it is an overlay. */
  chooseChat: (chatId: string) => Promise<void>
}
