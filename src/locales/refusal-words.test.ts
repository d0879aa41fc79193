import { afterEach, expect, it, vi } from 'vitest'
import { translate as t } from '.'
import { caughtWords, refusalWords, RefusedError } from './refusal-words'

afterEach(() => vi.restoreAllMocks())

const silenceWarnings = () => vi.spyOn(console, 'warn').mockReturnValue()

it.each([
  [{ code: 'not-ready' }, 'chat_view.join_failed', 'Not known yet — try again in a moment'],
  [{ code: 'subscription-refused', message: 'no' }, 'chat_view.join_failed', 'Failed to join chat'],
  [{ code: 'subscription-refused', message: ' no seat ' }, undefined, 'no seat'],
  [{ code: 'subscription-refused', message: ' ' }, 'chat_view.unheard_of', 'Error'],
  [{ code: 'internal' }, 'chat_view.join_failed', 'Something broke inside, try again'],
  [{ code: 'knock-disabled' }, undefined, t('refusal.knock_disabled')],
  [{ code: 'knock_disabled' }, undefined, t('refusal.knock_disabled')],
])('puts the refusal %o into words', (refusal, fallbackKey, words) =>
  expect(refusalWords(refusal, t, fallbackKey)).toBe(words),
)

it.each([
  [new RefusedError({ code: 'denied' }), 'The chat rules do not allow this'],
  [new RefusedError({ code: 'internal' }), 'Failed to save file'],
  [new RefusedError({ code: 'bad-params', message: 'chatId' }), 'Failed to save file'],
  [new TypeError('x is undefined'), 'Failed to save file'],
])('prefers the words for the failed action to those of an inner error: %o', (error, words) => {
  const warn = silenceWarnings()
  expect(caughtWords(error, t, 'chat_view.save_failed')).toBe(words)
  expect(warn).toHaveBeenCalledWith('[отказ]', 'chat_view.save_failed', error.message)
})

it.each([
  ['disk full', 'disk full'],
  [{ message: 'gone ' }, 'gone'],
  [new Error(''), 'Error'],
  [{ message: 5 }, 'Error'],
  [null, 'Error'],
])('shows the text of a caught %o when there is nothing better', (error, words) => {
  silenceWarnings()
  expect(caughtWords(error, t)).toBe(words)
})
