/*
 * Writes a small app into a temporary folder, runs the search over it once and compares the result
 * with what the same record of files predicts. Each entry holds a file's code and, if a line is
 * expected for it, the key that the line names. A new case needs an entry there and its key in the
 * test's list.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { findMissingTables } from './texts-on-demand.mjs'

const TABLE = `import '@/locales/on-demand'\n`

/** Files of a small app, and the text on demand that each one uses without its table. */
const files: Record<string, [code: string, missing?: string]> = {
  'src/locales/on-demand.ts': ['export {}'],
  'src/main.ts': [
    `import '@/views/row'\nimport type { Frame } from '@/shell/frame'\nt('a.first')
     export const load = () => [import('@/views/dialog'), import('@/views/bare'), import('@/views/own')]`,
    'a.first',
  ],
  'src/shell/frame.ts': [`${TABLE}t('a.frame')`],
  'src/views/dialog.ts': [`import '@/shell/frame'\nimport './part'\nimport './row'\nt('a.dialog')`],
  'src/views/part.ts': [`t('a.part')`],
  'src/views/own.ts': [`${TABLE}t('a.own')`],
  'src/views/row.ts': [`t('a.row')`, 'a.row'],
  'src/views/bare.ts': ['t(`a.built_${kind}`)', 'a.built_x'],
}

let root: string

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'texts-'))
  for (const [file, [code]] of Object.entries(files)) {
    // `writeFile` does not create folders, and `recursive` also accepts one that an earlier file
    // has created.
    await mkdir(dirname(join(root, file)), { recursive: true })
    await writeFile(join(root, file), code)
  }
})
afterAll(() => rm(root, { recursive: true }))

it('finds the texts on demand that a file uses, but can be loaded without', () => {
  // The source of bare.ts has only the beginning `a.built_`, which is enough to match `a.built_x`.
  const keys = ['first', 'frame', 'dialog', 'part', 'own', 'row', 'built_x'].map(
    (key) => `a.${key}`,
  )
  // Files without a second element must not be reported. The row view is expected although the
  // dialog loads it with the table, because the entry also loads it without.
  const expected = Object.entries(files).flatMap(([file, [, key]]) =>
    key ? `${file}: ${key}` : [],
  )
  expect(findMissingTables(root, keys).toSorted()).toEqual(expected.toSorted())
})
