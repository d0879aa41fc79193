/*
 * Bundles the extension's page and scripts with Vite, then adds the manifest, which is not an
 * input of the bundle.
 */
import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { alias } from '../../scripts/modules.mjs'

const source = fileURLToPath(new URL('.', import.meta.url))

/** Builds the stand-in for the key-vault extension into a folder that Chromium can load. */
export async function buildLockhold(folder: string): Promise<void> {
  // Entry names carry no hash, so `worker.ts` becomes `worker.js` in each build.
  await build({
    configFile: false,
    root: source,
    base: './',
    logLevel: 'warn',
    resolve: { alias },
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: 'es2023',
      minify: false,
      modulePreload: false,
      rolldownOptions: {
        input: ['vault.html', 'worker.ts', 'provider.ts', 'bridge.ts'].map((file) =>
          join(source, file),
        ),
        output: { entryFileNames: '[name].js' },
      },
    },
  })
  // Must follow the build, which empties the folder first and would delete the manifest.
  await copyFile(join(source, 'manifest.json'), join(folder, 'manifest.json'))
}
