import { computed } from 'vue'
import type { RouteLocationRaw } from 'vue-router'
import { useNavigation } from '@/shell/navigation'

/** Returns the chat, message and join state that the current URL names. */
export function useChatAddress() {
  const { current } = useNavigation()
  const screen = computed(() => current.value.screen)
  return {
    routeChat: computed(() => ('chat' in screen.value ? screen.value.chat : undefined)),
    /** The message to scroll to when the chat opens. */
    routeMessage: computed(() => (screen.value.kind === 'chat' ? screen.value.msg : undefined)),
    onJoinRoute: computed(() => screen.value.kind === 'join'),
  }
}

/** Returns the route of a chat. The router URL-encodes the id. */
export const chatAddress = (chatId: string): RouteLocationRaw => ({ path: '/', query: { chatId } })
