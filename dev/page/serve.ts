import { readFile } from 'node:fs/promises'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, resolve, sep } from 'node:path'
import { configScript } from '../../scripts/config-script.mjs'

const PAGE_ADDRESSES =
  /^\/(index\.html|(join|invite)\/.*|(chat|profile)(\/.*)?|me|me\/write|network|memory|downloads-queue|background)?$/

/** Answered by the page's server itself or replaced in place, so never kept by the browser. */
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

/** What the desktop shell forbids, the served page may not do either. */
const POLICY = "script-src 'self'"

export interface ServedPage {
  /** Address of the page's root, with a final slash. */
  url: string
  close(): Promise<void>
}

/** Serves the built page from a folder; without a configuration there is no "/config.js". */
export async function servePage(folder: string, config?: object): Promise<ServedPage> {
  const root = resolve(folder)
  const server = createServer((request, response) => {
    // An address can hold keys of an invite: it is never logged.
    void answer(request.url?.split('?', 1)[0] ?? '/', response)
  })

  async function answer(path: string, response: ServerResponse) {
    const file = PAGE_ADDRESSES.test(path) ? '/index.html' : path
    const body = file === '/config.js' && config ? configScript(config) : await read(file)
    response.setHeader('referrer-policy', 'no-referrer')
    response.setHeader('content-security-policy', POLICY)
    if (body === undefined) return response.writeHead(404).end()
    if (UNCACHED.has(file)) response.setHeader('cache-control', 'no-store')
    const type = MEDIA_TYPES[extname(file)] ?? 'application/octet-stream'
    return response.writeHead(200, { 'content-type': type }).end(body)
  }

  /** Nothing for a missing file, a folder, a broken address or one that leads out of the root. */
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
