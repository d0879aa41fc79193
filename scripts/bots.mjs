// Runs the development bots: node scripts/bots.mjs RELAY_URL [--keeper FAULT]... [--stickers FAULT]
// They have a process of their own, because the app's engine needs a global IndexedDB.
import { parseArgs } from 'node:util'
import { createServer } from 'vite'
import { alias } from './modules.mjs'

const { positionals, values: faults } = parseArgs({
  allowPositionals: true,
  options: {
    keeper: { type: 'string', multiple: true, default: [] },
    stickers: { type: 'string' },
  },
})
// The engine reports every step. Only its errors matter here.
for (const level of ['debug', 'log', 'warn']) console[level] = () => {}

process.on('disconnect', () => process.exit())
// The server only loads modules. It stays open, because the engine loads some of them on demand.
const vite = await createServer({
  configFile: false,
  appType: 'custom',
  logLevel: 'error',
  resolve: { alias },
  define: { __APP_VERSION__: '"development"', __BUILD_TIME__: '""' },
  optimizeDeps: { noDiscovery: true },
  server: { middlewareMode: true, hmr: false, ws: false, watch: null },
})
const { startBots } = await vite.ssrLoadModule('/dev/keeper/start.ts')
process.send?.(await startBots(positionals[0], faults))
