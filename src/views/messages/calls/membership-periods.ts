import { inject, type InjectionKey, provide } from 'vue'
import { type Periods, usePeriods } from '@/stores/chat/use-periods'

const key: InjectionKey<Periods> = Symbol('membership periods')

/**
 * Gives the chat's membership periods to all call cards below the current component. They are read
 * only once there is a call.
 */
export const provideMembershipPeriods = (chatId: string, hasCalls: () => boolean): void =>
  provide(key, usePeriods(chatId, hasCalls))

/** Returns the chat's membership periods. They are empty until they are known. */
export function useMembershipPeriods(): Periods {
  const periods = inject(key)
  if (!periods) throw new Error('There is no timeline around this component')
  return periods
}
