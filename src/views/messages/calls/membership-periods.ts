import { inject, type InjectionKey, provide, type Ref, shallowRef, watch } from 'vue'
import type { PeriodEntry } from '@/client/contract/types'
import { useChatStore } from '@/stores/chat'
import { watchView } from '@/stores/chat/watch-view'

const key: InjectionKey<Readonly<Ref<readonly PeriodEntry[]>>> = Symbol('membership periods')

/**
 * Gives the chat's membership periods to all call cards below the current component. They are read
 * only once there is a call.
 */
export function provideMembershipPeriods(chatId: string, hasCalls: () => boolean): void {
  const { facade } = useChatStore()
  const periods = shallowRef<readonly PeriodEntry[]>([])
  watch(
    hasCalls,
    (isNeeded, _, onCleanup) => {
      if (!isNeeded) return
      onCleanup(
        watchView(facade, 'periods', { chat: chatId }, (view) => (periods.value = view.periods)),
      )
    },
    { immediate: true },
  )
  provide(key, periods)
}

/** Returns the chat's membership periods. The list is empty until they are known. */
export function useMembershipPeriods(): Readonly<Ref<readonly PeriodEntry[]>> {
  const periods = inject(key)
  if (!periods) throw new Error('There is no timeline around this component')
  return periods
}
