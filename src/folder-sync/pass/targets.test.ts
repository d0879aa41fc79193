/*
 * Checks the naming rules for files written into a folder. Names and paths go through the
 * sanitizers with the strict switch off and on, then through numbering, which must find a free
 * name that still fits on a disk. The last test covers lookups that ignore case and Unicode form.
 */
import { describe, expect, it } from 'vitest'
import { utf8 } from '@/protocol/encoding'
import { FolderNames, safeFolderName, safeFolderPath, uniqueFolderPath } from './targets'

const LONG = 'я'.repeat(1000)

describe.each([
  ['elsewhere', false],
  ['on Windows', true],
])('safe names %s', (_, isStrict) => {
  // The third column is the strict result. Without it, both modes must agree.
  it.each<[string, string, string?]>([
    ['report.pdf', 'report.pdf'],
    ['.profile', '.profile'],
    ['../../etc/passwd', '.._.._etc_passwd'],
    ['..\\x', '.._x'],
    ['..', 'id'],
    [' .. ', 'id'],
    ['', 'id'],
    ['report.pdf. .', 'report.pdf'],
    ['a.e\0xe', 'a.e_xe'],
    ['C:/x', 'C__x'],
    ['a.exe::$DATA', 'a.exe::$DATA', 'a.exe__$DATA'],
    ['NUL', 'NUL', '_NUL'],
    ['com1.tar.gz', 'com1.tar.gz', '_com1.tar.gz'],
    ['console.txt', 'console.txt'],
  ])('turns the name %j into %j', (name, safe, strict = safe) => {
    expect(safeFolderName(name, 'id', isStrict)).toBe(isStrict ? strict : safe)
  })

  // A row without a result expects undefined: the path is refused, not repaired. The repeated one
  // comes to 1201 bytes, over the limit of 1024.
  it.each<[string, string?, string?]>([
    ['Photos\\2024//a.jpg', 'Photos/2024/a.jpg'],
    ['Photos/../../a.jpg'],
    ['Photos/.. /a.jpg'],
    ['Photos/ /a.jpg'],
    [`${'a/'.repeat(600)}b`],
    ['C:/x', 'C_/x'],
    ['aux/notes.', 'aux/notes', '_aux/notes'],
    ['GIT~1/hooks/update', 'GIT~1/hooks/update', 'GIT_1/hooks/update'],
  ])('turns the path %j into %j', (path, safe, strict = safe) => {
    expect(safeFolderPath(path, isStrict)).toBe(isStrict ? strict : safe)
  })
})

describe('uniqueFolderPath', () => {
  // An ending with a space or more than 16 bytes is no extension, so the number goes last.
  it.each([
    ['report.pdf', 'report (2).pdf'],
    ['docs/backup.tar.gz', 'docs/backup (2).tar.gz'],
    ['notes', 'notes (2)'],
    ['.profile', '.profile (2)'],
    ['v1.2 final draft', 'v1.2 final draft (2)'],
    ['a.an-unusually-long-end', 'a.an-unusually-long-end (2)'],
  ])('gives a taken "%s" a number', async (path, unique) => {
    expect(await uniqueFolderPath(path, (taken) => taken === path)).toBe(unique)
  })

  // " (2)" and ".pdf" take 8 of 255 bytes. The remaining 247 hold 123 Cyrillic letters of two
  // bytes each.
  it('keeps the number and the extension of a name that is too long', async () => {
    const name = safeFolderName(`${LONG}.pdf`, 'id')
    const unique = await uniqueFolderPath(name, (taken) => taken === name)
    expect(unique).toMatch(/^я+ \(2\)\.pdf$/)
    expect(utf8(unique).length).toBeLessThanOrEqual(255)
  })
})

it('compares names like a disk that ignores case and Unicode form', () => {
  // NFD splits "Й" into "И" and a combining breve. Lookups must join them again, yet keep "и"
  // distinct.
  const names = new FolderNames([{ name: 'Фото/Й.JPG'.normalize('NFD'), size: 1, mtime: 1 }])
  expect(names.has('фото/й.jpg')).toBe(true)
  expect(names.has('ФОТО')).toBe(true)
  expect(names.has('фото/и.jpg')).toBe(false)
  expect(names.isBelowFile('фото/й.jpg/x')).toBe(true)
  expect(names.isBelowFile('фото/x')).toBe(false)
})
