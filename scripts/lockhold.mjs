// Builds the stand-in for the key-vault extension, for trying it by hand.
import { fileURLToPath } from 'node:url'
import { importTypeScript } from './modules.mjs'

const folder = fileURLToPath(new URL('../node_modules/.cache/lockhold', import.meta.url))
const { buildLockhold } = await importTypeScript('dev/lockhold/build.ts')
await buildLockhold(folder)
console.log(`Open chrome://extensions in Chromium, turn on developer mode, and load ${folder}`)
