import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { BrowserContext, Page } from 'playwright'
import { expect } from 'vitest'
import {
  type DevelopmentNode,
  SHELL_SCRIPT,
  startDevelopmentNode,
} from '@dev/node/development-node'
import { configScript, devConfig } from '../../../scripts/config-script.mjs'
import { NODE_ENGINE_PATH } from './build'
import { readTable } from './people'

/** With this variable set, the tests run with Anna's account in a local node. */
export const isBehindNode = (name: string): boolean =>
  name === 'Anna' && Boolean(process.env.LOCAL_NODE)

export const LOCK_PASSWORD = 'lemon and mint'

/** What a page behind a node must not hold: keys, messages and the contents of files. */
const ENGINE_TABLES = [
  'coldKeys',
  'hotKeys',
  'chatKeys',
  'rawEvents',
  'messagesView',
  'chunks',
  'chunkCache',
  'fileBlobs',
] as const

export interface NodeAccount extends DevelopmentNode {
  /** Stops the node. Fails if the user's pages spoke to the relay, or hold what belongs to the node. */
  close(): Promise<void>
}

/**
 * Puts a browser's pages into a shell that carries a local node. The relay knows it by `name`, and
 * `site` is where the app is served. `prepare` can add to the browser in which the node's engine
 * runs.
 */
export async function startNodeAccount(
  context: BrowserContext,
  name: string,
  relayUrl: string,
  site: string,
  prepare?: (engine: BrowserContext) => Promise<void>,
): Promise<NodeAccount> {
  const folder = await mkdtemp(join(tmpdir(), 'kiv-node-'))
  const node = await startDevelopmentNode(folder, site + NODE_ENGINE_PATH, {
    browser: { userAgent: name, locale: 'en', bypassCSP: true },
    ...(prepare && { prepare }),
  })
  await answerConfig(context, configScript(devConfig(relayUrl)) + SHELL_SCRIPT)
  await context.route('**/local-node/*', async (route) => {
    const request = route.request()
    const call = node.calls[new URL(request.url()).pathname.split('/').at(-1)!]
    await route.fulfill({ json: call?.(request.postDataJSON() as Record<string, unknown>) })
  })
  const sockets: string[] = []
  const follow = (page: Page) => page.on('websocket', (socket) => sockets.push(socket.url()))
  context.on('page', follow)
  context.pages().forEach(follow)

  async function expectEmptyPages(): Promise<void> {
    expect(sockets.filter((url) => url.startsWith(relayUrl))).toEqual([])
    const page = await context.newPage()
    await page.goto('/config.js')
    for (const table of ENGINE_TABLES) expect(await readTable(page, table), table).toEqual([])
  }

  return {
    ...node,
    close: () =>
      expectEmptyPages().finally(async () => {
        await node.node.stop()
        await node.engine.close()
        await rm(folder, { recursive: true, force: true })
      }),
  }
}

export async function answerConfig(context: BrowserContext, body: string): Promise<undefined> {
  await context.route(/\/config\.js/, (route) =>
    route.fulfill({ contentType: 'text/javascript', body }),
  )
}
