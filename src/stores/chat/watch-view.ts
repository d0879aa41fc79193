import type {
  ContractClient,
  StopWatch,
  ViewName,
  ViewParams,
  ViewValues,
  WatchOptions,
} from '@/client/contract/types'

const missing = new Set<ViewName>()

/**
 * Watches a view without throwing. An unavailable view delivers nothing and is logged once. A local
 * node says only when it connects which views it has, so its watches start then.
 */
export function watchView<Name extends ViewName>(
  contract: Pick<ContractClient, 'watch' | 'onAnnounced'>,
  view: Name,
  params: ViewParams[Name],
  onValue: (value: ViewValues[Name]) => void,
  options: WatchOptions = {},
): StopWatch {
  let stop: StopWatch | undefined
  function start(): void {
    try {
      stop ??= contract.watch(view, params, onValue, { origin: 'auto', ...options })
    } catch (error) {
      if (!missing.has(view)) console.warn(`[ChatStore] View ${view} is not there:`, error)
      missing.add(view)
    }
  }
  const stopWaiting = contract.onAnnounced(start)
  return () => {
    stopWaiting()
    stop?.()
  }
}
