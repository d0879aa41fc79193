// Runs the development bots: node scripts/bots.mjs RELAY_URL [FAULT...]
// They have a process of their own, because the app's engine needs a global IndexedDB.
import { createServer } from 'vite'
import { alias } from './modules.mjs'

const [relayUrl, ...faults] = process.argv.slice(2)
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
process.send?.(await startBots(relayUrl, faults))
