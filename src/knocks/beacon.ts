import { KNOCK_BEACON_CAP_MS } from '@/protocol/contact/knock-messages'
import type { PoolRouter } from '@/relay/router'
import { liveQuery } from '@/storage/db/live-query'

/** Seconds between attempts. The last value repeats. */
export const KNOCK_BEACON_DELAYS_S: readonly number[] = [5, 10, 20, 40, 60]

/** The relay refused a knock. `code` is its error code, which the message tables translate. */
export class KnockRefused extends Error {
  override readonly name = 'KnockRefused'

  constructor(readonly code: string) {
    super(`knock beacon: relay refused with ${code}`)
  }
}

export class KnockBeaconTimeout extends Error {
  override readonly name = 'KnockBeaconTimeout'

  constructor() {
    super('knock beacon: no answer within cap')
  }
}

/** A knock that no later attempt can send either, because we lack the keys for it. */
export class KnockNotPossible extends Error {
  override readonly name = 'KnockNotPossible'

  constructor(reason: string) {
    super(`knock beacon: ${reason}`)
  }
}

type Subscribe<Value> = (deliver: (value: Value) => void) => () => void

/** Subscribes to the relay's refusals of knocks at one mailbox. */
export const relayRefusals =
  (router: Pick<PoolRouter, 'onKnockRefused'>, mailboxChatId: string): Subscribe<KnockRefused> =>
  (deliver) =>
    router.onKnockRefused(({ code, mailbox }) => {
      if (!mailbox || mailbox === mailboxChatId) deliver(new KnockRefused(code))
    })

export interface KnockBeaconOptions<Answer> {
  /** Makes one attempt. The signal aborts when the beacon ends, whatever ended it. */
  knock(signal: AbortSignal): Promise<unknown>
  /** Subscribes to the answer, and returns an unsubscribe function. */
  answers: Subscribe<Answer>
  /** Resolves once a knock can be sent. */
  whenReady?: ((signal: AbortSignal) => Promise<unknown>) | undefined
  /** Subscribes to refusals that end the beacon, and returns an unsubscribe function. */
  refused?: Subscribe<Error> | undefined
  /** Called before every attempt after the first, with its number. */
  onRetry?: ((attempt: number) => void) | undefined
  delaysS?: readonly number[] | undefined
  capMs?: number | undefined
}

/**
 * Repeats a knock at growing intervals until it is answered. Rejects if the relay refuses it, if it
 * cannot be sent at all, or after ten minutes.
 */
export async function knockUntilAnswered<Answer>(
  options: KnockBeaconOptions<Answer>,
): Promise<Answer> {
  const ended = new AbortController()
  const { signal } = ended
  const stops: (() => void)[] = []
  let lastError: unknown
  try {
    return await new Promise<Answer>((resolve, reject) => {
      const fail = (error: unknown) => {
        ended.abort()
        reject(error as Error)
      }
      const cap = setTimeout(
        () => fail(lastError ?? new KnockBeaconTimeout()),
        options.capMs ?? KNOCK_BEACON_CAP_MS,
      )
      stops.push(() => clearTimeout(cap))
      stops.push(
        options.answers((answer) => {
          ended.abort()
          resolve(answer)
        }),
      )
      if (signal.aborted) return
      if (options.refused) stops.push(options.refused(fail))
      // Once a knock has gone out, later failures don't explain the missing answer.
      let wentOut = false
      const attempt = async () => {
        try {
          await options.knock(signal)
          wentOut = true
          lastError = undefined
        } catch (error) {
          if (error instanceof KnockNotPossible || error instanceof KnockRefused) fail(error)
          else if (!wentOut) lastError = error
        }
      }
      repeat(attempt, options, signal).catch(fail)
    })
  } finally {
    ended.abort()
    for (const stop of stops) stop()
  }
}

async function repeat(
  attempt: () => Promise<void>,
  {
    whenReady,
    onRetry,
    delaysS = KNOCK_BEACON_DELAYS_S,
  }: Pick<KnockBeaconOptions<never>, 'whenReady' | 'onRetry' | 'delaysS'>,
  signal: AbortSignal,
): Promise<void> {
  for (let count = 1; !signal.aborted; count++) {
    try {
      await whenReady?.(signal)
    } catch {
      // Nothing can be sent any more. An answer, a refusal or the cap still ends the beacon.
      return
    }
    if (signal.aborted) return
    if (count > 1) onRetry?.(count)
    await attempt()
    await pause((delaysS[count - 1] ?? delaysS.at(-1) ?? 0) * 1000, signal)
  }
}

/** Resolves after `ms` milliseconds, or as soon as the signal aborts. */
const pause = (ms: number, signal: AbortSignal): Promise<void> =>
  new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', end)
      resolve()
    }
    const timer = setTimeout(end, ms)
    signal.addEventListener('abort', end)
    if (signal.aborted) end()
  })

/** Turns a database read into the `answers` of a beacon. Null and undefined are no answer yet. */
export const answerFromDb =
  <Answer>(
    query: () => Promise<Answer | null | undefined>,
  ): KnockBeaconOptions<Answer>['answers'] =>
  (deliver) =>
    liveQuery(query).subscribe({
      next: (answer) => answer !== null && answer !== undefined && deliver(answer),
      error: (error) => console.warn('[knocks] The answer was not read:', error),
    }).unsubscribe
