import type {
  ContractClient,
  ContractOptions,
  StopWatch,
  ViewName,
  ViewParams,
  ViewValues,
} from './types'

export const ONCE_DEFAULT_MS = 10_000

/** Resolves with the first value of a view and stops watching. Rejects if none arrives in time. */
export function once<Name extends ViewName>(
  client: Pick<ContractClient, 'watch'>,
  view: Name,
  params: ViewParams[Name],
  withinMs = ONCE_DEFAULT_MS,
  origin: ContractOptions['origin'] = 'auto',
): Promise<ViewValues[Name]> {
  let stop: StopWatch | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const value = new Promise<ViewValues[Name]>((resolve, reject) => {
    timer = setTimeout(
      () => reject(new Error(`[once] Вид ${view} не отдал снимок за ${withinMs} мс`)),
      withinMs,
    )
    stop = client.watch(view, params, resolve, { origin })
  })
  // `finally` runs after watch() has returned, so `stop` is set even if the value came
  // synchronously.
  return value.finally(() => {
    clearTimeout(timer)
    stop?.()
  })
}
