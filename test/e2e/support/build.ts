import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rename } from 'node:fs/promises'
import { join } from 'node:path'

/** The address of the test page that runs the engine without a UI, relative to the app's. */
export const ENGINE_PATH = 'engine/test/e2e/engine.html'
/** That of the page in which a local node's engine runs. */
export const NODE_ENGINE_PATH = 'engine/dev/node/engine/page/engine.html'

/** Builds the app and the engine's pages into one folder. */
export async function buildPages(folder: string): Promise<void> {
  // A build empties its folder first, so the engine's pages join the app's when both are there.
  const engine = `${folder}-engine`
  await Promise.all([build('vite.config.ts', folder), build('test/e2e/engine.config.mjs', engine)])
  await rename(engine, join(folder, 'engine'))
}

/**
 * Builds in a child process, because NODE_ENV is 'test' here and would produce a development build.
 */
async function build(config: string, folder: string): Promise<void> {
  const options = [`--config=${config}`, `--outDir=${folder}`, '--emptyOutDir', '--logLevel=warn']
  // The folder is this run's own, so other builds may go on at the same time.
  const command = ['node_modules/vite/bin/vite.js', 'build', '--bypass-lock', ...options]
  const building = spawn(process.execPath, command, {
    stdio: 'inherit',
    env: { ...process.env, NODE_ENV: 'production' },
  })
  const [code] = await once(building, 'exit')
  if (code !== 0) throw new Error(`${config} was not built`)
}
