import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import type { ChatRow, ViewValues } from '@/client/contract/types'
import { isVaultChatId } from '@/protocol/crypto/vault-keys'
import { useChatStore } from '@/stores/chat'
import { watchView } from '@/stores/chat/watch-view'

type RouteValue = ViewValues['route']

/** Returns why a chat cannot exchange messages, or "ok" if it can or its route is not known yet. */
export function routeProblemOf(
  chatId: string | undefined,
  route: RouteValue | undefined,
  exchange: ChatRow['exchange'],
): string {
  if (!chatId || isVaultChatId(chatId)) return 'ok'
  if (exchange === 'pool_missing') return 'pool-missing'
  if (route?.chat !== chatId || route.serving.length || route.pending.length) return 'ok'
  return route.reason ?? 'ok'
}

/**
 * Watches the open chat's relay route and returns its current problem, or "ok". Stops with the
 * calling effect scope.
 */
export function useChatRoute(
  chatId: ComputedRef<string | undefined>,
  rowOf: (chatId: string | undefined) => ChatRow | undefined,
): ComputedRef<string> {
  const { facade } = useChatStore()
  const route = shallowRef<RouteValue>()

  watch(
    chatId,
    (chat, _, onCleanup) => {
      route.value = undefined
      if (!chat || isVaultChatId(chat)) return
      onCleanup(watchView(facade, 'route', { chat }, (value) => (route.value = value)))
    },
    { immediate: true },
  )
  // The chat's list row may arrive after its route.
  return computed(() => routeProblemOf(chatId.value, route.value, rowOf(chatId.value)?.exchange))
}
