import { readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, resolve, sep } from 'node:path'
import { sleep } from '@/base/sleep'
import { configScript } from '../../scripts/config-script.mjs'
import { answerHealth, HEALTH_PATH } from '../../scripts/health.mjs'

const PAGE_ADDRESSES =
  /^\/(index\.html|(join|invite)\/.*|(chat|profile)(\/.*)?|me|me\/write|network|memory|downloads-queue|background)?$/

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

/** What the server answers at one address in place of the built file. */
export interface Answer {
  body?: string | Buffer
  status?: number
  /** The media type. By default it follows from the address. */
  type?: string
  /** Waits before it answers. */
  delayMs?: number
  /** Sends the body one character a second. */
  trickles?: boolean
  /** Accepts the request and never answers. */
  silent?: boolean
}

export interface ServedPage {
  /** The root URL, with a trailing slash. */
  url: string
  /** The paths that were asked for, oldest first. */
  requests: string[]
  /** Serves another folder from now on, as after a new release. */
  swap(folder: string): void
  /**
   * Replaces what is served at a path, such as "/updates/apps.json" or a remote configuration.
   * Without an answer, the built file is served again.
   */
  answer(path: string, answer?: Answer): void
  close(): Promise<void>
}

function fileOf(path: string): string {
  if (PAGE_ADDRESSES.test(path)) return '/index.html'
  return /^\/updates\/.*\/$/.test(path) ? `${path}index.html` : path
}

/**
 * Serves the built app from a folder. "/config.js" is generated only if `config` is given. Like a
 * deployment, the page may connect to the host of the remote configuration that `config` names.
 * The default port is any free one.
 */
export async function servePage(
  folder: string,
  config?: { configUrl?: string; [field: string]: unknown },
  port = 0,
): Promise<ServedPage> {
  let root = resolve(folder)
  const answers = new Map<string, Answer>()
  const requests: string[] = []
  const policy = config?.configUrl
    ? POLICY.replace('connect-src ', `connect-src ${new URL(config.configUrl).origin} `)
    : POLICY
  const server = createServer((request, response) => {
    // The query string can hold an invite's keys, so the URL is never logged.
    void answer(request.url?.split('?', 1)[0] ?? '/', response)
  })

  async function answer(path: string, response: ServerResponse) {
    requests.push(path)
    if (path === HEALTH_PATH) return answerHealth(response)
    const file = fileOf(path)
    response.setHeader('referrer-policy', 'no-referrer')
    response.setHeader('content-security-policy', policy)
    response.setHeader('content-type', MEDIA_TYPES[extname(file)] ?? 'application/octet-stream')
    // As in a deployment: only the names of assets change with their content.
    const isAsset = file.startsWith('/assets/')
    response.setHeader('cache-control', isAsset ? 'max-age=31536000, immutable' : 'no-store')
    // Shells and pages of other hosts read these.
    if (file.startsWith('/updates/') || answers.has(file))
      response.setHeader('access-control-allow-origin', '*')
    const replaced = answers.get(file)
    if (replaced) return give(replaced, response)
    const body = file === '/config.js' && config ? configScript(config) : await read(file)
    return response.writeHead(body === undefined ? 404 : 200).end(body)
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

  await new Promise<void>((listening) => server.listen(port, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    requests,
    swap: (next) => void (root = resolve(next)),
    answer(path, next) {
      if (next) answers.set(path, next)
      else answers.delete(path)
    },
    close: () =>
      new Promise((closed) => {
        server.close(() => closed())
        server.closeAllConnections()
      }),
  }
}

async function give(answer: Answer, response: ServerResponse): Promise<void> {
  const { body = '', status = 200, type, delayMs = 0, trickles, silent } = answer
  if (silent) return
  if (delayMs) await sleep(delayMs)
  if (type) response.setHeader('content-type', type)
  response.writeHead(status)
  if (!trickles) return void response.end(body)
  for (const character of String(body)) {
    if (response.destroyed) return
    response.write(character)
    await sleep(1000)
  }
  response.end()
}
