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
export async function once<Name extends ViewName>(
  client: Pick<ContractClient, 'watch'>,
  view: Name,
  params: ViewParams[Name],
  withinMs = ONCE_DEFAULT_MS,
  origin?: ContractOptions['origin'],
): Promise<ViewValues[Name]> {
  const value = await watchUntil(client, view, params, () => true, withinMs, origin)
  if (value) return value
  throw new Error(`[once] Вид ${view} не отдал снимок за ${withinMs} мс`)
}

/** Resolves with the first value that is accepted, or with null if none arrives in time. */
export function watchUntil<Name extends ViewName>(
  client: Pick<ContractClient, 'watch'>,
  view: Name,
  params: ViewParams[Name],
  accepts: (value: ViewValues[Name]) => boolean,
  withinMs: number,
  origin: ContractOptions['origin'] = 'auto',
): Promise<ViewValues[Name] | null> {
  let stop: StopWatch | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const value = new Promise<ViewValues[Name] | null>((resolve) => {
    timer = setTimeout(() => resolve(null), withinMs)
    stop = client.watch(view, params, (next) => accepts(next) && resolve(next), { origin })
  })
  // `finally` runs after watch() has returned, so `stop` is set even if the value came
  // synchronously.
  return value.finally(() => {
    clearTimeout(timer)
    stop?.()
  })
}
