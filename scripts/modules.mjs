import { fileURLToPath } from 'node:url'
import { runnerImport } from 'vite'

const fromRoot = (path) => fileURLToPath(new URL(`../${path}`, import.meta.url))

/** Import aliases. Keep them equal to `paths` in tsconfig.json. */
export const alias = { '@': fromRoot('src'), '@dev': fromRoot('dev'), '@test': fromRoot('test') }

/** Imports a TypeScript module from a plain Node script. `file` is relative to the project root. */
export async function importTypeScript(file) {
  const { module } = await runnerImport(fromRoot(file), { configFile: false, resolve: { alias } })
  return module
}
