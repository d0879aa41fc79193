// Runs a standalone relay, for testing by hand what happens when a relay goes down.
import { parseArgs } from 'node:util'
import { importTypeScript } from './modules.mjs'

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '8787' },
    pool: { type: 'string', multiple: true, default: ['dev:dev-pool-key'] },
    /** A STUN or TURN server for calls, as JSON: {"urls", "username", "credential"}. */
    ice: { type: 'string', multiple: true, default: [] },
  },
})
const pools = values.pool.map((pool) => {
  const [slug, ...key] = pool.split(':')
  return { slug, key: key.join(':') }
})
if (!/^\d+$/.test(values.port) || pools.some(({ slug, key }) => !slug || !key)) {
  console.error('usage: npm run relay -- --port 8787 --pool slug:key [--pool slug:key]')
  process.exit(1)
}

const { startRelay } = await importTypeScript('dev/relay/relay.ts')
const iceServers = values.ice.map((server) => JSON.parse(server))
const relay = await startRelay({ port: Number(values.port), pools, iceServers, record: false })
console.log(`Relay: ${relay.url}  pools: ${pools.map(({ slug }) => slug).join(', ')}`)

// The relay unrefs its sockets, so a timer has to keep the process alive.
setInterval(() => {}, 2 ** 30)
