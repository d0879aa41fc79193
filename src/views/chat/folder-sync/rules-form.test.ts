/*
 * Checks the trip from a link's rules to the editor's form and back.
 */
import { expect, test } from 'vitest'
import type { FolderLink } from '@/folder-sync/links/folder-link'
import { changedRules, FILE_KINDS, rulesFormOf } from './rules-form'

const link: FolderLink = {
  id: 'link',
  chatId: 'tea',
  folderUri: '/folder',
  folderLabel: 'folder',
  createdAt: new Date(0),
  rulesToChat: { onlyExtensions: ['pdf', 'png'], maxSizeBytes: 9 },
  rulesToFolder: { maxAgeDays: 3, blockExecutables: false },
}

test('the rules editor shows the rules of both directions, and keeps those that it does not show', () => {
  const form = rulesFormOf(link)
  // Each field comes from `rulesToChat` first, and from `rulesToFolder` if absent there, which is
  // where the 3 days come from.
  expect(form).toEqual({ kinds: [], maxAgeDays: 3, onlyExtensions: 'pdf, png' })
  // The form applies to both directions, so the 3 days now reach this one as well, while the size
  // limit survives untouched.
  expect(changedRules(link, 'toChat', form)).toEqual({
    onlyExtensions: ['pdf', 'png'],
    maxAgeDays: 3,
    maxSizeBytes: 9,
  })
  expect(changedRules(link, 'toFolder', form)).toMatchObject({ blockExecutables: false })
})

// Choosing every kind restricts nothing, so no rule is written. An empty, zero or negative age is
// dropped likewise.
test.each([
  [{ kinds: FILE_KINDS, maxAgeDays: '', onlyExtensions: ' , ' }, {}],
  [{ kinds: ['image'], maxAgeDays: 0, onlyExtensions: '' }, { onlyKinds: ['image'] }],
  [
    { kinds: [], maxAgeDays: -1, onlyExtensions: '.PDF,png  Jpg' },
    { onlyExtensions: ['pdf', 'png', 'jpg'] },
  ],
])('the form %j becomes the rules %j', (form, expected) => {
  expect(changedRules({ ...link, rulesToChat: {} }, 'toChat', form)).toEqual(expected)
})
