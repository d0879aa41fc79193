/*
 * Tests the functions that decide what may pass between a folder and a chat, along with the path
 * and rejection helpers beside them. Most cases are rows of a table. The present time is passed in
 * as a constant, so the age limits do not depend on the clock.
 */
import { describe, expect, it } from 'vitest'
import type { FolderRules } from '@/storage/schema'
import { normalizeFolderPath } from './folder-path'
import { mergeRejections } from './rejections'
import { fileKindOf, folderRuleRefusal, sameRules, withExecutableBlock } from './rules'

const DAY = 86_400_000
/**
 * Far enough from zero that a file 31 days old still has a positive time.
 */
const NOW = 100 * DAY

// The order of the checks shows in the result: `a.exe` with size 11 breaks the rules on kind, size
// and executables, and the kind is reported because it is checked first. Limits are inclusive, so
// an age of exactly 30 days passes and 31 days is refused.
describe('folderRuleRefusal', () => {
  // A row gives a title, the fields that differ from the default item, the rules and the expected
  // refusal. Without a fourth value the file must be let through.
  it.each<[string, Partial<Parameters<typeof folderRuleRefusal>[0]>, FolderRules, string?]>([
    ['no rules', { name: 'a.exe' }, {}],
    ['an extension in capitals', { name: 'a.PDF' }, { onlyExtensions: ['.pdf'] }],
    ['no extension', { name: 'README' }, { onlyExtensions: ['md'] }, 'onlyExtensions'],
    [
      'only the last part of a path',
      { name: 'a.md/x' },
      { onlyExtensions: ['md'] },
      'onlyExtensions',
    ],
    ['an excluded extension', { name: 'a.TMP' }, { exceptExtensions: ['tmp'] }, 'exceptExtensions'],
    ['an unknown kind', { name: 'a.bin', mime: '' }, { onlyKinds: ['image'] }, 'onlyKinds'],
    ['an old file', { at: NOW - 31 * DAY }, { maxAgeDays: 30 }, 'maxAgeDays'],
    ['a file just young enough', { at: NOW - 30 * DAY }, { maxAgeDays: 30 }],
    ['a file without a time', { at: undefined }, { maxAgeDays: 30 }],
    ['a large file', { size: 11 }, { maxSizeBytes: 10 }, 'maxSizeBytes'],
    ['a script', { name: 'a.sh' }, withExecutableBlock(), 'blockExecutables'],
    ['a hidden extension', { name: 'a.exe. ' }, withExecutableBlock({}), 'blockExecutables'],
    ['a folder view', { name: 'a/Desktop.INI ' }, withExecutableBlock(), 'blockExecutables'],
    ['a document with macros', { name: 'a.docm' }, withExecutableBlock(), 'blockExecutables'],
    ['a document', { name: 'a.docx' }, withExecutableBlock()],
    ['an allowed script', { name: 'a.sh' }, withExecutableBlock({ blockExecutables: false })],
    [
      'the first of several refusals',
      { name: 'a.exe', size: 11 },
      { maxSizeBytes: 10, blockExecutables: true, onlyKinds: ['image'] },
      'onlyKinds',
    ],
  ])('judges %s', (_, item, rules, refusal) => {
    // The row is spread last, so `at: undefined` really takes the default time away.
    const judged = { name: 'a.txt', size: 1, at: NOW, ...item }
    expect(folderRuleRefusal(judged, rules, NOW)).toBe(refusal)
  })
})

// A telling type wins over the name, as with `clip`. The name decides if the type is missing or
// says nothing, as with `song.mp3`.
it.each([
  ['song.mp3', 'application/octet-stream', 'audio'],
  ['clip', 'video/mp4', 'video'],
  ['notes.txt', undefined, 'document'],
  ['.hidden', '', 'other'],
])('gives "%s" of type %s the kind %s', (name, mime, kind) => {
  expect(fileKindOf(name, mime)).toBe(kind)
})

// The order of extensions, their case and a leading dot make no difference, and a list without
// entries equals no rule.
it('compares rules by what they let through', () => {
  expect(sameRules(undefined, { onlyKinds: [] })).toBe(true)
  expect(sameRules({ onlyExtensions: ['.PDF', 'md'] }, { onlyExtensions: ['md', 'pdf'] })).toBe(
    true,
  )
  // The name of the rule counts as well: the same list admits only PDF files in one set and keeps
  // them out in the other.
  expect(sameRules({ onlyExtensions: ['pdf'] }, { exceptExtensions: ['pdf'] })).toBe(false)
  expect(sameRules({ maxAgeDays: 3 }, { maxAgeDays: 30 })).toBe(false)
})

// Both kinds of slash separate parts, and surplus ones vanish. A "." or ".." is not resolved but
// makes the whole path unusable.
it.each([
  ['\\Photos\\\\2024//a.jpg', 'Photos/2024/a.jpg'],
  ['Photos/../a.jpg', undefined],
  ['./a.jpg', undefined],
  ['//', undefined],
  ['', undefined],
])('normalizes the path "%s"', (path, normalized) => {
  expect(normalizeFolderPath(path)).toBe(normalized)
})

it('keeps the latest 20 rejections, each once', () => {
  // `at` does not count when rejections are compared, so `rejection(5, 1)` repeats `rejection(5)`.
  const rejection = (name: number, at = 0) =>
    ({ name: `${name}`, reason: 'onlyKinds', side: 'toChat', at }) as const
  const kept = Array.from({ length: 20 }, (_, name) => rejection(name))
  // The kept list is full with names 0 to 19. The new 5 replaces the old one and 99 is added,
  // which makes 2 + 19 = 21 entries. The cut to 20 drops 19 and leaves 18 last.
  const merged = mergeRejections(kept, [rejection(5, 1), rejection(99, 1)])
  expect(merged).toHaveLength(20)
  expect(merged.slice(0, 3)).toEqual([rejection(5, 1), rejection(99, 1), rejection(0)])
  expect(merged.at(-1)).toEqual(rejection(18))
})
