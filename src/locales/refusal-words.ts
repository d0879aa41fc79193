import { errorCodeOf, errorMessageOf } from '@/base/errors'

/** The code and message of a refused command. */
export interface RefusalInfo {
  code?: string | undefined
  message?: string | undefined
}

export type Translate = (key: string) => string

/** Wraps a refusal so that it can be thrown. */
export class RefusedError extends Error {
  override readonly name = 'RefusedError'

  constructor(
    readonly refusal: RefusalInfo,
    what = 'отказ',
  ) {
    super(`${what} ${refusal.code ?? ''}: ${refusal.message ?? ''}`)
  }

  get code(): string | undefined {
    return this.refusal.code
  }
}

/**
 * Refusal codes that mean nothing to the user; the failed action's own message is shown instead.
 */
const INTERNAL_CODES = ['internal', 'bad-params']

/** Codes whose texts are not in the group `refusal`. */
const OTHER_KEYS = new Map([
  ['chat-gone', 'folders.chat_gone'],
  ['keys-locked', 'profile.coldkey.unlock_skipped'],
  ['lobby-silent', 'buddy.lobby_not_answering'],
  ['lobby-unavailable', 'buddy.lobby_unavailable'],
  ['lockhold-foreign', 'profile.coldkey.wipe_not_held'],
  ['lockhold-locked', 'profile.coldkey.link_locked'],
  ['offline', 'chat.sidebar.no_connection'],
  ['storage-full', 'downloads.reason_no_space'],
  ['undecrypted', 'message.undecrypted'],
  ['unknown-recipient', 'invite.recipient_did_hint'],
])

const refusalKey = (code: string): string =>
  OTHER_KEYS.get(code) ?? `refusal.${code.replaceAll('-', '_')}`

/**
 * Returns the message to show for a refusal: the translation of its code, else that of
 * `fallbackKey`. The refusal's own message is only logged.
 */
export function refusalWords(
  { code, message }: RefusalInfo,
  t: Translate,
  fallbackKey = 'common.error',
): string {
  if (message) console.warn('[отказ]', fallbackKey, `${code}: ${message}`)
  const textOf = (key: string | undefined) => {
    const text = key && t(key)
    return text === key ? undefined : text // t() returns the key if it has no translation
  }
  return textOf(code && refusalKey(code)) || textOf(fallbackKey) || t('common.error')
}

/** Returns the message to show for a caught error, and logs the error's own message. */
export function caughtWords(error: unknown, t: Translate, fallbackKey?: string): string {
  const message = errorMessageOf(error)
  if (message) console.warn('[отказ]', fallbackKey, message)
  const code = errorCodeOf(error)
  return refusalWords(code && !INTERNAL_CODES.includes(code) ? { code } : {}, t, fallbackKey)
}

/** Returns the cause of a caught error, for a text that says what failed and has a `{reason}`. */
export const reasonWords = (error: unknown, t: Translate): string =>
  caughtWords(error, t, refusalKey('internal'))

/** Returns the text for what failed, followed by the cause if there are words for it. */
export function failureWords(error: unknown, t: Translate, failureKey: string): string {
  const failure = t(failureKey)
  const words = caughtWords(error, t, failureKey)
  return words === failure ? failure : `${failure}: ${words}`
}
