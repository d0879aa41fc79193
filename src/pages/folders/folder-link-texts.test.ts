/*
 * Runs `folderRuleParts` over a table of rules and checks which phrases come out and in what
 * order. A kind without a translation, such as "hologram", keeps its raw name.
 */
import { expect, test } from 'vitest'
import '@/locales/on-demand'
import { folderRuleParts } from './folder-link-texts'

const bytes = (count: number) => `${count} B`

test.each([
  [undefined, []],
  [{ onlyKinds: [], exceptExtensions: [''], maxAgeDays: 0, blockExecutables: false }, []],
  [
    {
      onlyKinds: ['image', 'hologram'],
      onlyExtensions: ['jpg', 'png'],
      maxAgeDays: 30,
      maxSizeBytes: 5,
      blockExecutables: true,
    },
    ['only images, hologram', 'only jpg, png', 'no older than 30 days', 'no larger than 5 B'],
  ],
])('the rules %j read %j', (rules, expected) => {
  const parts = folderRuleParts(rules, bytes)
  // The phrase on executables comes last and is checked apart: the third row compares four phrases
  // here and the fifth below.
  expect(parts.slice(0, expected.length)).toEqual(expected)
  expect(parts.slice(expected.length)).toEqual(rules?.blockExecutables ? ['no executables'] : [])
})
