import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import type { RouteOpenState } from './chat-opener'
import { type OpeningStep, openingTrace } from './opening-trace'

export const SLOW_OPENING_MS = 20_000
const TICK_MS = 1000

export interface SlowOpening {
  /** "queued": opening has not started. "stalled": it has finished, but the chat is not open. */
  step: Exclude<OpeningStep, 'done'> | 'queued' | 'stalled'
  /** Time spent in the current step. */
  seconds: number
}

/**
 * Returns what a slowly opening chat is waiting for, or null. Stops with the current effect scope.
 */
export function useSlowOpeningNotice(
  openState: () => RouteOpenState,
  routeChat: () => string | undefined,
): ComputedRef<SlowOpening | null> {
  const notice = shallowRef<{ chatId: string; begun: number } | null>(null)
  const clock = shallowRef(0)

  watch(
    [openState, routeChat],
    ([state, chatId], _, onCleanup) => {
      notice.value = null
      if (state !== 'opening' || !chatId) return
      const begun = Date.now()
      const tick = () => void (clock.value = Date.now())
      let ticking: ReturnType<typeof setInterval> | undefined
      const slow = setTimeout(() => {
        tick()
        notice.value = { chatId, begun }
        ticking = setInterval(tick, TICK_MS)
      }, SLOW_OPENING_MS)
      onCleanup(() => {
        clearTimeout(slow)
        clearInterval(ticking)
      })
    },
    { immediate: true },
  )

  return computed(() => {
    if (!notice.value) return null
    const { step, since } = stepOf(notice.value)
    return { step, seconds: Math.max(0, Math.round((clock.value - since) / 1000)) }
  })
}

function stepOf({ chatId, begun }: { chatId: string; begun: number }): {
  step: SlowOpening['step']
  since: number
} {
  const trace = openingTrace(chatId)
  if (!trace) return { step: 'queued', since: begun }
  const { step, since } = trace
  if (step !== 'done') return { step, since: Math.max(since, begun) }
  return since >= begun ? { step: 'stalled', since } : { step: 'queued', since: begun }
}
