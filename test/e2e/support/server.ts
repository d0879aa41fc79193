import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { servePage } from '../../../dev/page/serve'
import { startRelay } from '../../../dev/relay/relay'
import { devConfig } from '../../../scripts/config-script.mjs'
import { buildPages, ENGINE_PATH } from './build'

declare module 'vitest' {
  interface ProvidedContext {
    /** The folder that holds the built pages, for tests that serve them with other settings. */
    folder: string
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
  await buildPages(folder)
  const relay = await startRelay()
  const page = await servePage(folder, devConfig(relay.url))
  project.provide('folder', folder)
  project.provide('page', page.url)
  project.provide('engine', page.url + ENGINE_PATH)
  return async () => {
    await page.close()
    await relay.stop()
    await rm(folder, { recursive: true })
  }
}
