/** The code and message of a refused command. */
export interface RefusalInfo {
  code?: string | undefined
  message?: string | undefined
}

export type Translate = (key: string) => string

/** Wraps a refusal so that it can be thrown. */
export class RefusedError extends Error {
  override readonly name = 'RefusedError'

  constructor(readonly refusal: RefusalInfo) {
    super(`отказ ${refusal.code ?? ''}: ${refusal.message ?? ''}`)
  }
}

/**
 * Refusal codes that mean nothing to the user; the failed action's own message is shown instead.
 */
const INTERNAL_CODES = ['internal', 'bad-params']

export const refusalKey = (code: string): string => `refusal.${code.replaceAll('-', '_')}`

/**
 * Returns the message to show for a refusal: the translation of its code, else that of
 * `fallbackKey`, else the refusal's own message.
 */
export function refusalWords(
  { code, message }: RefusalInfo,
  t: Translate,
  fallbackKey?: string,
): string {
  const textOf = (key: string | undefined) => {
    const text = key && t(key)
    return text === key ? undefined : text // t() returns the key if it has no translation
  }
  return (
    textOf(code && refusalKey(code)) || textOf(fallbackKey) || message?.trim() || t('common.error')
  )
}

/** Returns the message to show for a caught error. The error's own message is the last resort. */
export function caughtWords(error: unknown, t: Translate, fallbackKey?: string): string {
  const message = messageOf(error)
  if (message) console.warn('[отказ]', fallbackKey, message)
  if (error instanceof RefusedError && error.refusal.code) {
    if (!INTERNAL_CODES.includes(error.refusal.code))
      return refusalWords(error.refusal, t, fallbackKey)
  }
  return refusalWords({ message }, t, fallbackKey)
}

function messageOf(error: unknown): string | undefined {
  if (typeof error === 'string') return error
  if (!(error instanceof Object) || !('message' in error)) return undefined
  return typeof error.message === 'string' ? error.message : undefined
}
