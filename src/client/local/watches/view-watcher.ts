import type { StopWatch, ViewName, ViewParams, ViewValues } from '../../contract/types'
import type { ChangeSource, LocalSources } from '../deps'

/**
 * Starts watching one view. The client guarantees that nothing is delivered after the watch stops.
 */
export type ViewWatcher<Name extends ViewName> = (
  deps: LocalSources,
  params: ViewParams[Name],
  deliver: (value: ViewValues[Name]) => void,
) => StopWatch

/** Creates the error thrown when a watch cannot start. */
export const watchError = (view: ViewName, why: string): Error =>
  new Error(`[LocalClient] Вид ${view}${why}`)

/** Returns the view's source, or throws if it was not provided. */
export function requireSource<Source>(
  source: Source | undefined,
  view: ViewName,
  missing = 'без источника',
): Source {
  if (!source) throw watchError(view, ` ${missing}`)
  return source
}

export function requireChat(view: ViewName, { chat }: { chat: string }): string {
  if (!chat) throw watchError(view, ' без чата')
  return chat
}

/** Calls `deliver` immediately, and again whenever the source changes. */
export function deliverOnChange(source: ChangeSource, deliver: () => void): StopWatch {
  const stop = source.onChanged(deliver)
  deliver()
  return stop
}
