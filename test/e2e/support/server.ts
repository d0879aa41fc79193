import { execFileSync } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { servePage } from '../../../dev/page/serve'
import { startRelay } from '../../../dev/relay/relay'
import { devConfig } from '../../../scripts/config-script.mjs'

declare module 'vitest' {
  interface ProvidedContext {
    page: string
    /** Address of the page that offers the engine without screens. */
    engine: string
  }
}

/** Builds the app once and serves it with a relay for all end-to-end tests. */
export default async function setup(project: TestProject) {
  const folder = await mkdtemp(join(tmpdir(), 'kiv-page-'))
  build('vite.config.ts', folder)
  build('test/e2e/engine.config.mjs', join(folder, 'engine'))
  const relay = await startRelay()
  const page = await servePage(folder, devConfig(relay.url))
  project.provide('page', page.url)
  project.provide('engine', `${page.url}engine/test/e2e/engine.html`)
  return async () => {
    await page.close()
    await relay.stop()
    await rm(folder, { recursive: true })
  }
}

/** A process of its own: here NODE_ENV is 'test', which would build the development variant. */
function build(config: string, folder: string): void {
  const options = ['build', '--logLevel=warn', `--config=${config}`, `--outDir=${folder}`]
  execFileSync(process.execPath, ['node_modules/vite/bin/vite.js', ...options, '--emptyOutDir'], {
    stdio: 'inherit',
    env: { ...process.env, NODE_ENV: 'production' },
  })
}
