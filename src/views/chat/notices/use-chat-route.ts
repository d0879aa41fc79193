import { refDebounced } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, shallowRef, watch } from 'vue'
import type { ChatRow, ViewValues } from '@/client/contract/types'
import { isVaultChatId } from '@/protocol/crypto/vault-keys'
import { useChatStore } from '@/stores/chat'
import { watchView } from '@/stores/chat/watch-view'

type RouteValue = ViewValues['route']

/** Connecting takes a moment, and must not look like a problem. */
const CONNECTING_MS = 2000
/** Without any connection, the pool's server is not named before the chat list says so. */
const NO_CONNECTION_MS = 5000

/**
 * Returns what is wrong with a chat's connection. Returns "ok" if nothing is, or its route is not
 * known yet.
 */
export function routeProblemOf(
  chatId: string | undefined,
  route: RouteValue | undefined,
  exchange: ChatRow['exchange'],
): string {
  if (!chatId || isVaultChatId(chatId)) return 'ok'
  if (exchange === 'pool_missing') return 'pool-missing'
  if (route?.chat !== chatId) return 'ok'
  if (route.clocksDiffer) return 'wrong-clock'
  return (!route.serving.length && !route.pending.length && route.reason) || 'ok'
}

/**
 * Watches the open chat's relay route and returns its current problem, or "ok". Stops with the
 * calling effect scope.
 */
export function useChatRoute(
  chatId: ComputedRef<string | undefined>,
  rowOf: (chatId: string | undefined) => ChatRow | undefined,
): Readonly<Ref<string>> {
  const store = useChatStore()
  const route = shallowRef<RouteValue>()

  watch(
    chatId,
    (chat, _, onCleanup) => {
      route.value = undefined
      if (!chat || isVaultChatId(chat)) return
      onCleanup(watchView(store.facade, 'route', { chat }, (value) => (route.value = value)))
    },
    { immediate: true },
  )
  // The chat's list row may arrive after its route.
  const problem = computed(() =>
    routeProblemOf(chatId.value, route.value, rowOf(chatId.value)?.exchange),
  )
  return refDebounced(problem, () => {
    if (!problem.value.startsWith('no-')) return 0
    return store.isConnected ? CONNECTING_MS : NO_CONNECTION_MS
  })
}
