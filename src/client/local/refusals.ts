import { errorCodeOf } from '@/base/errors'
import type { CommandAnswer, Refusal, RefusalCode } from '../contract/types'

export const refusal = (code: RefusalCode, message: string): Refusal => ({
  ok: false,
  code,
  message,
})

/** Thrown by a command to refuse with a specific code instead of "internal". */
export class CommandError extends Error {
  override readonly name = 'CommandError'

  constructor(
    readonly code: RefusalCode,
    message: string,
  ) {
    super(message)
  }
}

/** Maps an error to a refusal code. Returning undefined means "internal". */
export type RefusalCodeMapper = (error: unknown) => RefusalCode | undefined

/** Maps errors that carry one of these codes to that code. */
export const refusedWith =
  (...codes: RefusalCode[]): RefusalCodeMapper =>
  (error) => {
    const own = errorCodeOf(error)
    return codes.find((code) => code === own)
  }

export function refusalFromError(error: unknown, codeOf?: RefusalCodeMapper): Refusal {
  const code =
    error instanceof CommandError
      ? error.code
      : // Any command can need the user's keys.
        (codeOf?.(error) ?? refusedWith('keys-locked', 'hot_key_pending')(error))
  return refusal(code ?? 'internal', error instanceof Error ? error.message : String(error))
}

/**
 * Resolves with the result of `work`, or with a "timeout" refusal. A timeout does not cancel the
 * work; its late result is ignored.
 */
export async function withDeadline<Value>(
  work: () => Value | Promise<Value>,
  deadlineMs: number,
  codeOf?: RefusalCodeMapper,
): Promise<CommandAnswer<Value>> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<Refusal>((resolve) => {
    timer = setTimeout(
      () => resolve(refusal('timeout', `Нет ответа за ${deadlineMs} мс`)),
      deadlineMs,
    )
  })
  try {
    return await Promise.race([answerOf(work, codeOf), late])
  } finally {
    clearTimeout(timer)
  }
}

async function answerOf<Value>(
  work: () => Value | Promise<Value>,
  codeOf?: RefusalCodeMapper,
): Promise<CommandAnswer<Value>> {
  try {
    return { ok: true, value: await work() }
  } catch (error) {
    return refusalFromError(error, codeOf)
  }
}
