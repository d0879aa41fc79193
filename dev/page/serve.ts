import { readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, resolve, sep } from 'node:path'
import { configScript } from '../../scripts/config-script.mjs'
import { answerHealth, HEALTH_PATH } from '../../scripts/health.mjs'

const PAGE_ADDRESSES =
  /^\/(index\.html|(join|invite)\/.*|(chat|profile)(\/.*)?|me|me\/write|network|memory|downloads-queue|background)?$/

/** These files change without getting a new name, so the browser must not cache them. */
const UNCACHED = new Set(['/config.js', '/sw.js'])

const MEDIA_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
}

/**
 * The content security policy of a real deployment, so that tests notice what it would block.
 * The only difference: the development relay has no TLS.
 */
const POLICY = readFileSync(new URL('../../deploy/nginx.conf', import.meta.url), 'utf8')
  .match(/Content-Security-Policy "(.+)"/)![1]!
  .replace('wss:', 'ws:')

export interface ServedPage {
  /** The root URL, with a trailing slash. */
  url: string
  close(): Promise<void>
}

/** Serves the built app from a folder. "/config.js" is generated only if `config` is given. */
export async function servePage(folder: string, config?: object): Promise<ServedPage> {
  const root = resolve(folder)
  const server = createServer((request, response) => {
    // The query string can hold an invite's keys, so the URL is never logged.
    void answer(request.url?.split('?', 1)[0] ?? '/', response)
  })

  async function answer(path: string, response: ServerResponse) {
    if (path === HEALTH_PATH) return answerHealth(response)
    const file = PAGE_ADDRESSES.test(path) ? '/index.html' : path
    const body = file === '/config.js' && config ? configScript(config) : await read(file)
    response.setHeader('referrer-policy', 'no-referrer')
    response.setHeader('content-security-policy', POLICY)
    if (body === undefined) return response.writeHead(404).end()
    if (UNCACHED.has(file)) response.setHeader('cache-control', 'no-store')
    const type = MEDIA_TYPES[extname(file)] ?? 'application/octet-stream'
    return response.writeHead(200, { 'content-type': type }).end(body)
  }

  /**
   * Returns undefined for a missing file, a folder, a malformed path or a path outside the root.
   */
  async function read(path: string) {
    try {
      const file = join(root, decodeURIComponent(path))
      return file.startsWith(root + sep) ? await readFile(file) : undefined
    } catch {
      return undefined
    }
  }

  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    close: () =>
      new Promise((closed) => {
        server.close(() => closed())
        server.closeAllConnections()
      }),
  }
}
