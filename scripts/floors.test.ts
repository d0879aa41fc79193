/*
 * Tests the import rules in the project's linter configuration by running the real linter on a
 * small source tree. The rows of both tables are written to a temporary folder beside a copy of
 * the configuration. The linter runs there once, and its complaints are shared by all tests. Each
 * test picks out those about its own file and about imports, and expects one or none.
 */
import { execFile } from 'node:child_process'
import { copyFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'

/**
 * Each row must break exactly one import rule, once. Both circle files stand here, because the
 * linter reports a cycle at each file that takes part in it.
 */
const refused: [file: string, code: string][] = [
  ['protocol/a.ts', `import { x } from '../keys/x'`],
  ['keys/a.ts', `import { x } from '../storage/x'`],
  ['storage/a.ts', `import { x } from '../relay/x'`],
  ['text/a.ts', `import type { X } from '../client/contract/x'`],
  ['search/deep/a.ts', `export { x } from '../../chat/x'`],
  ['storage/b.ts', `import { x } from '../shell/dialogs/x'`],
  ['relay/a.ts', `import { x } from '../sync/x'`],
  ['sync/a.ts', `import type { X } from '../relay/frames'`],
  ['sync/b.ts', `import { x } from '../chat/x'`],
  ['chat/send/a.ts', `export const x = () => import('../../client/x')`],
  ['calls/a.ts', `import { x } from '../stores/x'`],
  ['client/a.ts', `import { x } from '../stores/x'`],
  ['client/b.ts', `import { x } from '../shell/router'`],
  ['stores/a.ts', `import type { X } from '../views/x'`],
  ['stores/b.vue', `<script setup lang="ts">\nimport X from '../pages/X.vue'\n</script>`],
  ['shell/platform/a.ts', `import { x } from '../router'`],
  ['shell/platform/b.ts', `import type { X } from '../../protocol/types'`],
  ['locales/a.ts', `import { x } from '../protocol/x'`],
  ['views/a.ts', `import { x } from '../../dev/relay/relay'`],
  ['shell/a.ts', `import { x } from '../../test/x'`],
  ['main.ts', `import { x } from '../bench/x'`],
  ['text/b.ts', `import { readFile } from 'node:fs'`],
  ['files/circle-a.ts', `import type { B } from './circle-b'\nexport type A = B[]`],
  ['files/circle-b.ts', `import type { A } from './circle-a'\nexport type B = A | 1`],
]

/**
 * The counterparts of the rows above, with imports that must pass. The test file at the end may
 * use both dev code and a Node module, unlike views/a.ts and text/b.ts.
 */
const allowed: [file: string, code: string][] = [
  ['storage/c.ts', `import { x } from '../keys/x'\nimport { y } from '../shell/platform/y'`],
  ['relay/c.ts', `import { x } from '../storage/x'\nimport { y } from '../locales/y'`],
  ['chat/send/c.ts', `import { x } from '../../relay/x'\nimport { y } from '../../files/y'`],
  ['client/c.ts', `import { x } from '../sync/x'\nimport { y } from '../chat/y'`],
  ['views/chat/c.ts', `import { x } from '../../stores/x'\nimport { y } from '../../shell/y'`],
  ['relay/c.test.ts', `import { x } from '../../dev/relay/relay'\nimport 'node:fs'`],
]

describe('the linter', () => {
  let folder: string
  let complaints: { code: string; filename: string }[]

  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'floors-'))
    // The source path is relative to the working directory, so the tests have to start in the
    // project root. The copy lets the linter find its configuration in the folder that it checks.
    await copyFile('.oxlintrc.json', join(folder, '.oxlintrc.json'))
    for (const [file, code] of [...refused, ...allowed]) {
      const path = join(folder, 'src', file)
      await mkdir(dirname(path), { recursive: true })
      await writeFile(path, code)
    }
    // One run after all files are written serves all tests. It also lets the linter follow the
    // imports between the circle files.
    complaints = JSON.parse(await lint(folder)).diagnostics
  })
  afterAll(() => rm(folder, { recursive: true }))

  // The file names are relative to the temporary folder, where the linter runs. Only import rules
  // count, because such short samples may well break others, for instance with a name that is
  // never used.
  const rulesAgainst = (file: string) =>
    complaints
      .filter(({ filename }) => filename === `src/${file}`)
      .map(({ code }) => code)
      .filter((code) => /no-restricted-imports|no-cycle|no-nodejs-modules/.test(code))

  it.each(refused)('refuses in %s: %s', (file) => expect(rulesAgainst(file)).toHaveLength(1))
  it.each(allowed)('allows in %s: %s', (file) => expect(rulesAgainst(file)).toEqual([]))
})

/** The linter's answer as JSON; it ends with a failure whenever it has a complaint. */
function lint(folder: string): Promise<string> {
  // The path must be absolute, because the linter starts in another folder, which has no
  // node_modules.
  const program = resolve('node_modules/oxlint/bin/oxlint')
  // The error is ignored on purpose, as complaints also cause one. If there is no JSON in the
  // output, parsing it in beforeAll fails instead.
  return new Promise((done) =>
    execFile(process.execPath, [program, '--format=json'], { cwd: folder }, (_, out) => done(out)),
  )
}
