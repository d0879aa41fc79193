/*
 * Checks that only a full-disk error's message adds a reason to the failure text, with a
 * translator that returns its keys.
 */
import { expect, test } from 'vitest'
import { DiskFullError } from '@/storage/chunk-store'
import { fileErrorText } from './file-error-text'

test.each([
  [new DiskFullError('h').message, 'failed: downloads.reason_no_space'],
  ['Chunk 0 of file f has 5 bytes, not 9', 'failed'],
])('the error "%s" reads "%s"', (message, expected) => {
  expect(fileErrorText(message, (key) => key, 'failed')).toBe(expected)
})
