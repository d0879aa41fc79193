import type { StopWatch, ViewName, ViewParams, ViewValues } from '../../contract/types'
import type { Changing, LocalClientDeps } from '../deps'

/** Starts one watch. The client itself sees to it that nothing is delivered after the stop. */
export type View<Name extends ViewName> = (
  deps: LocalClientDeps,
  params: ViewParams[Name],
  deliver: (value: ViewValues[Name]) => void,
) => StopWatch

/** The error of a watch that cannot begin. */
export const refusedWatch = (view: ViewName, why: string): Error =>
  new Error(`[LocalClient] Вид ${view}${why}`)

/** The group that a view reads; without it the watch fails at once. */
export function sourceOf<Source>(
  source: Source | undefined,
  view: ViewName,
  missing = 'без источника',
): Source {
  if (!source) throw refusedWatch(view, ` ${missing}`)
  return source
}

export function requireChat(view: ViewName, { chat }: { chat: string }): string {
  if (!chat) throw refusedWatch(view, ' без чата')
  return chat
}

/** Delivers now, and again after each change. */
export function follow(source: Changing, deliver: () => void): StopWatch {
  const stop = source.onChanged(deliver)
  deliver()
  return stop
}
