import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import type { ChatRow, ViewValues } from '@/client/contract/types'
import { isVaultChatId } from '@/protocol/crypto/vault-keys'
import { useChatStore } from '@/stores/chat'
import { watchView } from '@/stores/chat/views'

type RouteValue = ViewValues['route']

/** Why a chat cannot exchange messages; "ok" when it can, or when nobody knows yet. */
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

/** The state of the open chat's way to its members. Ends with the scope that asked. */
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
      onCleanup(watchView(facade, 'route', { chat }, undefined, (value) => (route.value = value)))
    },
    { immediate: true },
  )
  // The row may come later than the route.
  return computed(() => routeProblemOf(chatId.value, route.value, rowOf(chatId.value)?.exchange))
}
