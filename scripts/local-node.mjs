// Runs a stand-in for the local node beside the development server, at an address of its own.
import { emitKeypressEvents } from 'node:readline'

const HOST = 'node.localhost'
const FOLDER = '.node'
const CALLS = '/local-node/'

/** The page at this host lies in a shell that carries a node. */
export const isBehindNode = ({ headers, url }) =>
  headers.host?.split(':')[0] === HOST && !url.includes('engine')

/** What the page's shell defines. */
export const shellScript = async (vite) =>
  (await vite.ssrLoadModule('/dev/node/development-node.ts')).SHELL_SCRIPT

/** Starts the node, and returns the address of the page behind it. */
export async function startLocalNode(vite) {
  const { startDevelopmentNode } = await vite.ssrLoadModule('/dev/node/development-node.ts')
  const address = `http://${HOST}:${vite.httpServer.address().port}/`
  const engine = `${address}dev/node/engine/page/engine.html`
  const { node, calls } = await startDevelopmentNode(FOLDER, engine)
  answerCalls = async (name, request) => calls[name]?.(request)
  followKeys({
    l: ['Locked', () => node.lock()],
    r: ['Restarted', () => node.restart()],
    w: ['Wiped', () => node.wipe()],
  })
  return address
}

let answerCalls = async () => ({ reason: 'starting' })

/** Passes the calls of the page's shell on to the node. */
export const shellCalls = {
  name: 'shell-calls',
  configureServer: ({ middlewares }) =>
    void middlewares.use(async (request, response, next) => {
      if (!isBehindNode(request) || !request.url.startsWith(CALLS)) return next()
      try {
        const pieces = await request.toArray()
        const name = request.url.slice(CALLS.length)
        const answer = await answerCalls(name, JSON.parse(Buffer.concat(pieces).toString()))
        response.setHeader('content-type', 'application/json').end(JSON.stringify(answer))
      } catch (error) {
        response.writeHead(500).end(String(error))
      }
    }),
}

function followKeys(actions) {
  if (!process.stdin.isTTY) return
  emitKeypressEvents(process.stdin)
  process.stdin.setRawMode(true)
  process.stdin.on('keypress', async (key, { ctrl, name }) => {
    if (ctrl && name === 'c') process.exit()
    const [done, act] = actions[name] ?? []
    if (!act) return
    await act()
    console.log(`${done} the node.`)
  })
}
