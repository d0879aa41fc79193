/*
 * Checks that a read shows as running with an empty text at once, and that it ends with the
 * decoded text, or an empty one if no URL can be had.
 */
import { expect, it, vi } from 'vitest'
import { until } from '@test/support/until'
import { useDocumentText } from './use-document-text'

it.each([
  ['has been read', () => Promise.resolve('data:,Tea'), 'Tea'],
  ['cannot be read', () => Promise.reject(new Error('gone')), ''],
])('tells that a text is being read, until it %s', async (_, resolveUrl, found) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const { text, isReading } = useDocumentText(() => 'notes', { resolveUrl })
  expect([text.value, isReading.value]).toEqual(['', true])
  await until(() => expect([text.value, isReading.value]).toEqual([found, false]))
})
