/** Why something was refused, as the client contract says it. */
export interface RefusalFacts {
  code?: string | undefined
  message?: string | undefined
}

export type Translate = (key: string) => string

/** Carries a refusal to whoever catches errors. */
export class RefusedError extends Error {
  override readonly name = 'RefusedError'

  constructor(readonly refusal: RefusalFacts) {
    super(`отказ ${refusal.code ?? ''}: ${refusal.message ?? ''}`)
  }
}

/** Codes that say nothing to a person when an action of theirs has failed. */
const INNER_CODES = ['internal', 'bad-params']

export const refusalKey = (code: string): string => `refusal.${code.replaceAll('-', '_')}`

/** One line for the person. The fallback is the caller's own text for what failed. */
export function refusalWords(
  { code, message }: RefusalFacts,
  t: Translate,
  fallbackKey?: string,
): string {
  const textOf = (key: string | undefined) => {
    const text = key && t(key)
    return text === key ? undefined : text // a key without a text comes back as it is
  }
  return (
    textOf(code && refusalKey(code)) || textOf(fallbackKey) || message?.trim() || t('common.error')
  )
}

/** The same for whatever was caught. Its own text is shown only when there is no better one. */
export function caughtWords(error: unknown, t: Translate, fallbackKey?: string): string {
  const message = messageOf(error)
  if (message) console.warn('[отказ]', fallbackKey, message)
  if (error instanceof RefusedError && error.refusal.code) {
    if (!INNER_CODES.includes(error.refusal.code))
      return refusalWords(error.refusal, t, fallbackKey)
  }
  return refusalWords({ message }, t, fallbackKey)
}

function messageOf(error: unknown): string | undefined {
  if (typeof error === 'string') return error
  if (!(error instanceof Object) || !('message' in error)) return undefined
  return typeof error.message === 'string' ? error.message : undefined
}
