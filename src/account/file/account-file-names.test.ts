/*
 * Checks how account files are named, how they are recognised by name or by text, and which DIDs
 * they list. The texts are made on the spot from small objects, so each has just the fields that
 * its case needs.
 */
import { expect, test } from 'vitest'
import { uint8ArrayToBase64, utf8 } from '@/protocol/encoding'
import {
  accountFileName,
  isAccountFileName,
  isAccountFileText,
  listAccountFileDids,
} from './account-file-names'

// Only a trailing .json is replaced, in any case. An ending that already counts as an account
// file's keeps its spelling.
test.each([
  ['backup', 'backup.kiv.json'],
  ['My.JSON', 'My.kiv.json'],
  ['Old.KIV', 'Old.KIV.json'],
  ['A.KIV.JSON', 'A.KIV.JSON'],
])('completes the name %s to %s', (name, completed) => {
  expect(accountFileName(name)).toBe(completed)
})

test('recognises account files by their name', () => {
  expect(['a.KIV', 'a.kiv.json', 'a.json'].map(isAccountFileName)).toEqual([true, true, false])
})

/**
 * Packs an object as a file's text: JSON in UTF-8, then base64.
 */
const textOf = (file: unknown) => uint8ArrayToBase64(utf8(JSON.stringify(file)))

test.each([
  ['a file between blank lines', `\n\n${textOf({ v: 2 })}\n`, true],
  ['an unknown version', textOf({ v: 3 }), false],
  ['a version that is no number', textOf({ v: '2' }), false],
  ['a list', textOf([2]), false],
  ['text that is not base64', 'Ünlesbar', false],
  ['nothing', ' ', false],
])('recognises account files by their text: %s', (_, text, isFile) => {
  expect(isAccountFileText(text)).toBe(isFile)
})

test('lists the DIDs that a file names', () => {
  const two = { v: 2, avatars: [{ did: 'A' }, {}, null, { did: 'B' }] }
  // Entries without a DID, and null, are skipped rather than refused.
  expect(listAccountFileDids(textOf(two))).toEqual(['A', 'B'])
  expect(listAccountFileDids(textOf({ v: 1, did: 'A' }))).toEqual(['A'])
  // A known version without its DID ends in the same error.
  expect(() => listAccountFileDids(textOf({ v: 1 }))).toThrow('Файл учётки неизвестной версии: 1')
})
