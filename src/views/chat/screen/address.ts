import { computed } from 'vue'
import type { RouteLocationRaw } from 'vue-router'
import { useNavigation } from '@/shell/navigation'

/** What the address says of the main screen. */
export function useChatAddress() {
  const { current } = useNavigation()
  const screen = computed(() => current.value.screen)
  return {
    routeChat: computed(() => ('chat' in screen.value ? screen.value.chat : undefined)),
    /** The message that the chat is to open at. */
    routeMessage: computed(() => (screen.value.kind === 'chat' ? screen.value.msg : undefined)),
    onJoinRoute: computed(() => screen.value.kind === 'join'),
  }
}

/** The router encodes the id. */
export const chatAddress = (chatId: string): RouteLocationRaw => ({ path: '/', query: { chatId } })
