import type { CommandAnswer, Refusal, RefusalCode } from '../contract/types'

export const refusal = (code: RefusalCode, message: string): Refusal => ({
  ok: false,
  code,
  message,
})

/** Work that ends in a refusal of its own code. */
export class RefusedWork extends Error {
  override readonly name = 'RefusedWork'

  constructor(
    readonly code: RefusalCode,
    message: string,
  ) {
    super(message)
  }
}

/** Names the code of a failure; without one it is "internal". */
export type CodeOf = (error: unknown) => RefusalCode | undefined

export function failure(error: unknown, codeOf?: CodeOf): Refusal {
  const code = error instanceof RefusedWork ? error.code : codeOf?.(error)
  return refusal(code ?? 'internal', error instanceof Error ? error.message : String(error))
}

/** Answers what the work gives, or "timeout". The work itself goes on; nobody hears of its end. */
export async function withDeadline<Value>(
  work: () => Value | Promise<Value>,
  deadlineMs: number,
  codeOf?: CodeOf,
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
  codeOf?: CodeOf,
): Promise<CommandAnswer<Value>> {
  try {
    return { ok: true, value: await work() }
  } catch (error) {
    return failure(error, codeOf)
  }
}
