/*
 * Tests checkLayers against a small source tree on disk. Each table row holds a path under src and
 * the code to put there. Before the tests, the rows of both tables are written to one temporary
 * folder and the checker runs once over it. The tests then only filter the shared list of problems
 * by file. Since all rows share one tree, a row can change the outcome of another, as the two
 * circle files do, and no path may stand twice.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { checkLayers } from './check-layers.mjs'

/**
 * Each row must give exactly one problem, so a row with several imports has just one that is
 * refused. In views/e.ts the pure type import is fine, as in views/chat/d.ts below, and only the
 * mixed import of Y and y counts.
 */
const refused: [file: string, code: string][] = [
  ['protocol/a.ts', `import { x } from '@/keys/x'`],
  ['keys/a.ts', `import { x } from '@/storage/x'`],
  ['storage/a.ts', `import { x } from '@/relay/x'`],
  ['text/a.ts', `import type { X } from '@/client/contract/x'`],
  ['search/deep/a.ts', `export { x } from '@/chat/x'`],
  ['storage/b.ts', `import { x } from '@/shell/dialogs/x'`],
  ['relay/a.ts', `import { x } from '@/sync/x'`],
  ['sync/a.ts', `import type { X } from '@/relay/frames'`],
  ['sync/b.ts', `import { x } from '@/chat/x'`],
  ['chat/send/a.ts', `export const x = () => import('@/client/x')`],
  ['calls/a.ts', `import { x } from '@/stores/x'`],
  ['client/a.ts', `import { x } from '@/stores/x'`],
  ['client/b.ts', `import { x } from '@/app/router'`],
  ['stores/a.ts', `import type { X } from '@/views/x'`],
  ['stores/b.vue', `<script setup lang="ts">\nimport X from '@/pages/X.vue'\n</script>`],
  ['platform/a.ts', `import { x } from '@/app/router'`],
  ['platform/b.ts', `import type { X } from '@/protocol/types'`],
  ['locales/a.ts', `import { x } from '@/protocol/x'`],
  ['views/a.ts', `import { x } from '../../dev/relay/relay'`],
  ['shell/a.ts', `import { x } from '../../test/x'`],
  ['main.ts', `import { x } from '../bench/x'`],
  ['text/b.ts', `import { readFile } from 'node:fs'`],
  ['files/circle-a.ts', `import type { B } from './circle-b'\nexport type A = B[]`],
  ['files/a.ts', `import { x } from '@/chat/x'`],
  ['views/b.ts', `import { x } from '@test/support/x'`],
  ['views/c.ts', `import { x } from '../stores/x'`],
  ['views/d.ts', `import { x } from '@/views/x'`],
  ['views/e.ts', `import type { X } from '@/chat/x'\nimport { type Y, y } from '@/chat/y'`],
  ['views/f.ts', `export type X = 1\nexport const x = () => import('@/chat/x')`],
  ['unlisted/a.ts', `import { x } from '@/base/x'`],
]

/**
 * These rows must give no problem at all. The last one combines a dev import and a Node module,
 * which are refused in views/a.ts and text/b.ts, but here the file is a test.
 */
const allowed: [file: string, code: string][] = [
  // The cycle is reported once, at its first file.
  ['files/circle-b.ts', `import type { A } from './circle-a'\nexport type B = A | 1`],
  ['storage/c.ts', `import { x } from '@/keys/x'\nimport { y } from '@/platform/y'`],
  ['relay/c.ts', `import { x } from '@/storage/x'\nimport { y } from '@/locales/y'`],
  ['chat/send/c.ts', `import { x } from '@/relay/x'\nimport { y } from '@/files/y'`],
  ['client/c.ts', `import { x } from '@/sync/x'\nimport { y } from '@/chat/y'`],
  ['views/chat/c.ts', `import { x } from '@/stores/x'\nimport { y } from '@/shell/y'`],
  ['views/chat/d.ts', `import type {\n  X,\n  Y,\n} from '@/chat/x'`],
  ['relay/c.test.ts', `import { x } from '../../dev/relay/relay'\nimport 'node:fs'`],
]

describe('checkLayers', () => {
  let root: string
  let problems: string[]

  beforeAll(async () => {
    root = await mkdtemp(join(tmpdir(), 'layers-'))
    for (const [file, code] of [...refused, ...allowed]) {
      const path = join(root, 'src', file)
      await mkdir(dirname(path), { recursive: true })
      await writeFile(path, code)
    }
    // The check has to wait until all files are written, because the cycle shows only when both of
    // its files exist.
    problems = checkLayers(root)
  })
  afterAll(() => rm(root, { recursive: true }))

  // The colon ends the path, so that a longer file name with the same start does not match. The
  // filter runs inside the tests, after beforeAll has filled the list.
  const problemsIn = (file: string) => problems.filter((line) => line.startsWith(`src/${file}:`))

  it.each(refused)('rejects an import in %s: %s', (file) =>
    expect(problemsIn(file)).toHaveLength(1),
  )
  it.each(allowed)('allows an import in %s: %s', (file) => expect(problemsIn(file)).toEqual([]))
})
