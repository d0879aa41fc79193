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

export const refusalKey = (code: string): string => `refusal.${code.replaceAll('-', '_')}`

export function refusalWords(refusal: RefusalFacts, t: Translate, _fallbackKey?: string): string {
  return refusal.message ?? t('common.error')
}

export function caughtWords(_error: unknown, t: Translate, fallbackKey?: string): string {
  return t(fallbackKey ?? 'common.error')
}
