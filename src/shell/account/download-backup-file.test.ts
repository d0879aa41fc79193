/*
 * Typed names lose forbidden characters and surplus dots, and the fallback steps in when nothing
 * is left of them.
 */
import { expect, test } from 'vitest'
import { backupFileName } from './download-backup-file'

test.each([
  ['my:backup..json', 'my-backup.kiv.json'],
  [' old.KIV ', 'old.KIV.json'],
  ['a/b\\c', 'a-b-c.kiv.json'],
  ['...', 'kiv-account.kiv.json'],
  ['  ', 'kiv-account.kiv.json'],
])('saves a file that the user named "%s" as %s', (typed, saved) => {
  expect(backupFileName(typed, 'kiv-account')).toBe(saved)
})
