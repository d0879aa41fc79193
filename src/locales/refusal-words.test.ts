/*
 * Checks which text a user gets for a refused command or a caught error, and what is only logged.
 * The app's own translations serve as `t`. `refusalWords` tries the text of the code, then the
 * fallback key, then the general error; the other functions pass their errors through it, so their
 * cases differ mainly in which codes and fallback keys reach it.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { translate as t } from '.'
import { caughtWords, failureWords, reasonWords, refusalWords, RefusedError } from './refusal-words'

afterEach(() => vi.restoreAllMocks())

/**
 * Returns the spy, so that a test can also check what was logged.
 */
const silenceWarnings = () => vi.spyOn(console, 'warn').mockReturnValue()

// `t` returns the key itself if there is no text, which counts as a miss: "subscription-refused"
// with an unknown fallback key misses twice and ends at "Error". Hyphens in a code become
// underscores, so both spellings of "knock-disabled" find the same text.
it.each([
  [{ code: 'not-ready' }, 'chat_view.join_failed', 'Not known yet — try again in a moment'],
  [{ code: 'subscription-refused', message: 'no' }, 'chat_view.join_failed', 'Failed to join chat'],
  [{ code: 'subscription-refused', message: 'нет места' }, undefined, 'Error'],
  [{ code: 'subscription-refused' }, 'chat_view.unheard_of', 'Error'],
  [{ code: 'storage-full' }, undefined, 'no space left on the device'],
  [{ code: 'internal' }, 'chat_view.join_failed', 'Something broke inside, try again'],
  [{ code: 'knock-disabled' }, undefined, t('refusal.knock_disabled')],
  [{ code: 'knock_disabled' }, undefined, t('refusal.knock_disabled')],
])('picks the message to show for the refusal %o', (refusal, fallbackKey, text) => {
  silenceWarnings()
  expect(refusalWords(refusal, t, fallbackKey)).toBe(text)
})

it("logs a refusal's message, which is not shown", () => {
  const warn = silenceWarnings()
  refusalWords({ code: 'internal', message: 'нет места' }, t, 'chat.create.error_failed')
  expect(warn).toHaveBeenCalledWith('[отказ]', 'chat.create.error_failed', 'internal: нет места')
})

// "internal" and "bad-params" are dropped before the lookup, so the fallback is used although
// "internal" has a text of its own.
it.each([
  [new RefusedError({ code: 'denied' }), 'The chat rules do not allow this'],
  [new RefusedError({ code: 'internal' }), 'Failed to save file'],
  [new RefusedError({ code: 'bad-params', message: 'chatId' }), 'Failed to save file'],
  [new TypeError('x is undefined'), 'Failed to save file'],
])("shows the action's fallback message instead of an internal error: %o", (error, text) => {
  const warn = silenceWarnings()
  expect(caughtWords(error, t, 'chat_view.save_failed')).toBe(text)
  expect(warn).toHaveBeenCalledWith('[отказ]', 'chat_view.save_failed', error.message)
})

it('never shows the message of a caught error, which is written for the log', () => {
  const warn = silenceWarnings()
  // Without a fallback key the log shows undefined, while the text comes from the default key
  // `common.error`.
  expect(caughtWords('нет места', t)).toBe('Error')
  expect(warn).toHaveBeenCalledWith('[отказ]', undefined, 'нет места')
  // `reasonWords` uses the text for "internal" as its fallback, not the general "Error".
  expect(reasonWords(new Error('нет места'), t)).toBe('Something broke inside, try again')
})

it('adds the cause to a failure if there are words for it', () => {
  silenceWarnings()
  const failure = 'Failed to create direct chat'
  const denied = new RefusedError({ code: 'denied' })
  expect(failureWords(denied, t, 'chat.dm.create_failed')).toBe(
    `${failure}: The chat rules do not allow this`,
  )
  // With no words for the cause, the lookup falls back to the failure text itself, which is then
  // not repeated after a colon.
  expect(failureWords(new Error('нет места'), t, 'chat.dm.create_failed')).toBe(failure)
})
