import type {
  ContractClient,
  StopWatch,
  ViewName,
  ViewParams,
  ViewValues,
} from '@/client/contract/types'

const missing = new Set<ViewName>()

/** Watches a view without throwing. An unavailable view delivers nothing and is logged once. */
export function watchView<Name extends ViewName>(
  contract: ContractClient,
  view: Name,
  params: ViewParams[Name],
  as: string | undefined,
  onValue: (value: ViewValues[Name]) => void,
): StopWatch {
  try {
    return contract.watch(view, params, onValue, { origin: 'auto', ...(as && { as }) })
  } catch (error) {
    if (!missing.has(view)) console.warn(`[ChatStore] View ${view} is not there:`, error)
    missing.add(view)
    return () => {}
  }
}
