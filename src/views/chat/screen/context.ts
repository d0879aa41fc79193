import type { ComputedRef } from 'vue'
import type { ChatRow } from '@/client/contract/types'
import type { RouteOpenState } from '@/shell/opening/opener'
import type { useChatStore } from '@/stores/chat'

/** What the parts of the main screen share. */
export interface ScreenContext {
  store: ReturnType<typeof useChatStore>

  // ── What the address says ──
  routeChat: ComputedRef<string | undefined>
  /** The message that the chat is to open at. */
  routeMessage: ComputedRef<string | undefined>
  onJoinRoute: ComputedRef<boolean>

  // ── The chat on screen ──
  openState: ComputedRef<RouteOpenState>
  /** The chat of the address, else the open one: whatever is written belongs to it. */
  composerChat: ComputedRef<string | undefined>
  /** "pool-missing" and others; "ok" when a relay serves the open chat. */
  routeState: ComputedRef<string>
  /** Why sending waits until the chat is open. */
  sendHold: ComputedRef<string | undefined>
  rowOf: (chatId: string | undefined) => ChatRow | undefined

  /** `id` is an avatar id or a DID. */
  nameOf: (chatId: string | undefined, id: string | undefined, fallback?: string) => string
  /** Opens a chat, and closes the list that lies over it. */
  chooseChat: (chatId: string) => Promise<void>
}
