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
    /** URL of the test page that runs the engine without a UI. */
    engine: string
  }
}

/**
 * Global setup: builds the app once and serves it, with a shared relay, for all end-to-end tests.
 */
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

/**
 * Builds in a child process, because NODE_ENV is 'test' here and would produce a development build.
 */
function build(config: string, folder: string): void {
  const options = ['build', '--logLevel=warn', `--config=${config}`, `--outDir=${folder}`]
  execFileSync(process.execPath, ['node_modules/vite/bin/vite.js', ...options, '--emptyOutDir'], {
    stdio: 'inherit',
    env: { ...process.env, NODE_ENV: 'production' },
  })
}
