import { execFileSync } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { servePage } from '../../dev/page/serve'
import { startRelay } from '../../dev/relay/relay'
import { devConfig } from '../../scripts/config-script.mjs'

declare module 'vitest' {
  interface ProvidedContext {
    page: string
  }
}

/** Builds the app once and serves it with a relay for all end-to-end tests. */
export default async function setup(project: TestProject) {
  const folder = await mkdtemp(join(tmpdir(), 'kiv-page-'))
  // A process of its own: here NODE_ENV is 'test', which would build the development variant.
  const build = ['node_modules/vite/bin/vite.js', 'build', '--logLevel=warn', `--outDir=${folder}`]
  execFileSync(process.execPath, [...build, '--emptyOutDir'], {
    stdio: 'inherit',
    env: { ...process.env, NODE_ENV: 'production' },
  })
  const relay = await startRelay()
  const page = await servePage(folder, devConfig(relay.url))
  project.provide('page', page.url)
  return async () => {
    await page.close()
    await relay.stop()
    await rm(folder, { recursive: true })
  }
}
