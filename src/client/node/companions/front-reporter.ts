import type { StopWatch } from '../../contract/types'

export interface FrontReporterDeps {
  /** Whether the user is looking at the app. */
  looking: () => boolean
  send: (looking: boolean) => void
  /** Subscribes to anything that can change the answer of `looking`. */
  listen: (listener: () => void) => StopWatch
}

/** Keeps the local node informed about whether the user is looking at the app. */
export function startFrontReporter({ looking, send, listen }: FrontReporterDeps) {
  let last: boolean
  const resend = (): void => send((last = looking()))
  resend()
  return {
    /** Sends the current value again, to a node that may have forgotten it. */
    resend,
    stop: listen(() => looking() === last || resend()),
  }
}
