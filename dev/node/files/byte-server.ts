import { randomBytes } from 'node:crypto'
import { createReadStream, createWriteStream, statSync } from 'node:fs'
import { mkdtemp, rm, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { Refused, textOf, type Frame } from '../frame'

const TICKET_MS = 60 * 60_000

interface StoredBytes {
  path: string
  mime: string
}

interface Ticket {
  token: string
  expiresAt: number
  bytes: StoredBytes
  /** For an upload: the size that was announced. */
  size?: number
  /** For a file of a chat: brings its bytes here, once. */
  fetch?: () => Promise<void>
}

export interface ByteServerDeps {
  /** Returns the node's own address, such as "http://127.0.0.1:4000/". */
  origin: () => string
  /** Has the engine post the bytes of a chat's file to an address. */
  deliver: (chat: string, file: string, url: string, token: string) => Promise<void>
}

/** Takes and gives the bytes of files over HTTP. Each address is good for one file and one hour. */
export class ByteServer {
  readonly #tickets = new Map<string, Ticket>()
  readonly #folder = mkdtemp(join(tmpdir(), 'kiv-node-'))
  readonly #deps: ByteServerDeps

  constructor(deps: ByteServerDeps) {
    this.#deps = deps
  }

  /** The command "upload.begin". */
  async begin({ mime, size }: Frame): Promise<Frame> {
    if (typeof size !== 'number' || !(size > 0)) throw new Refused('bad_request', 'no size')
    return this.#issue({ size, bytes: { path: await this.#newPath(), mime: textOf(mime) } })
  }

  /** The command "file.open". The bytes are fetched when somebody asks for them. */
  async open({ chat, file }: Frame): Promise<Frame> {
    const bytes = { path: await this.#newPath(), mime: '' }
    let fetching: Promise<void> | undefined
    const fetch = async () => {
      const upload = this.#issue({ bytes })
      const url = new URL(upload.url, this.#deps.origin()).href
      await this.#deps.deliver(textOf(chat), textOf(file), url, upload.token)
    }
    return this.#issue({ bytes, fetch: () => (fetching ??= fetch()) })
  }

  /** Returns the address at which the engine reads an attachment of "file.send". */
  attachmentUrl({ staged, path }: Frame): string {
    const id = textOf(staged) || this.#issueForPath(textOf(path))
    const ticket = this.#tickets.get(id)
    if (!ticket) throw new Refused('not_found', 'the upload is unknown')
    return new URL(`bytes/${id}?t=${ticket.token}`, this.#deps.origin()).href
  }

  #issueForPath(path: string): string {
    try {
      if (!statSync(path).isFile()) throw new Error('not a file')
    } catch {
      throw new Refused('not_found', `no file "${basename(path)}"`)
    }
    return this.#issue({ bytes: { path, mime: '' } }).id
  }

  #newPath = async (): Promise<string> => join(await this.#folder, randomBytes(12).toString('hex'))

  #issue(ticket: Omit<Ticket, 'token' | 'expiresAt'>) {
    const id = randomBytes(12).toString('hex')
    const token = randomBytes(24).toString('base64url')
    const expiresAt = Date.now() + TICKET_MS
    this.#tickets.set(id, { ...ticket, token, expiresAt })
    return { id, url: `/bytes/${id}`, token, expiresAt: new Date(expiresAt).toISOString() }
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The page has another origin. The ticket is what gives access.
    response.setHeader('access-control-allow-origin', '*')
    response.setHeader('access-control-allow-headers', 'authorization, content-type, range')
    response.setHeader('access-control-expose-headers', 'content-range, content-length')
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://node')
    const ticket = this.#tickets.get(pathname.replace('/bytes/', ''))
    const token = searchParams.get('t') ?? request.headers.authorization?.replace('Bearer ', '')
    if (!ticket || ticket.token !== token || ticket.expiresAt < Date.now())
      return void response.writeHead(403).end()
    try {
      if (request.method === 'POST') await receive(request, response, ticket)
      else await serve(request, response, ticket)
    } catch (error) {
      console.error('[node] bytes:', error)
      if (response.headersSent) response.destroy()
      else response.writeHead(502).end()
    }
  }

  async close(): Promise<void> {
    await rm(await this.#folder, { recursive: true, force: true })
  }
}

async function receive(
  request: IncomingMessage,
  response: ServerResponse,
  { bytes, size }: Ticket,
): Promise<void> {
  const { path } = bytes
  bytes.mime ||= request.headers['content-type'] ?? ''
  await pipeline(request, createWriteStream(path))
  const isWhole = size === undefined || (await stat(path)).size === size
  response.writeHead(isWhole ? 204 : 400).end()
}

async function serve(
  request: IncomingMessage,
  response: ServerResponse,
  { bytes, fetch }: Ticket,
): Promise<void> {
  await fetch?.()
  const { path, mime } = bytes
  const { size } = await stat(path)
  response.setHeader('accept-ranges', 'bytes')
  response.setHeader('content-type', mime || 'application/octet-stream')
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '') ?? []
  const start = Number(from ?? 0)
  const end = Math.min(to ? Number(to) : size - 1, size - 1)
  if (from !== undefined && start > end)
    return void response.writeHead(416, { 'content-range': `bytes */${size}` }).end()
  response.setHeader('content-length', end - start + 1)
  if (from !== undefined) response.setHeader('content-range', `bytes ${start}-${end}/${size}`)
  response.writeHead(from === undefined ? 200 : 206)
  if (size === 0) return void response.end()
  await pipeline(createReadStream(path, { start, end }), response)
}
