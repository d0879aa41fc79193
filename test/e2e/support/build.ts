import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

/** The address of the test page that runs the engine without a UI, relative to the app's. */
export const ENGINE_PATH = 'engine/test/e2e/engine.html'

/** Builds the app and the engine's test page into one folder. */
export function buildPages(folder: string): void {
  build('vite.config.ts', folder)
  build('test/e2e/engine.config.mjs', join(folder, 'engine'))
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
