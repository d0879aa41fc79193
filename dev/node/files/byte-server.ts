/*
 * Gives out tickets for files and moves their bytes over HTTP to whoever shows a matching one. An
 * upload takes three steps in order: `begin` announces it, a POST to `answer` stores the bytes and
 * gives the ticket its source, and only then does `attachmentUrl` return an address for it. `open`
 * and local paths get a ticket with a source at once. All of them share the map of tickets, while
 * uploaded bytes lie in one temporary folder that lasts until `close`.
 */
import { randomBytes } from 'node:crypto'
import { createReadStream, createWriteStream, statSync } from 'node:fs'
import { mkdtemp, rm, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { NodeContent } from '../content/content'
import { Refused, textOf, type Frame } from '../frame'

const TICKET_MS = 60 * 60_000
/**
 * The most that a source made by `open` asks of the content in one read.
 */
const PIECE_BYTES = 1024 * 1024

/** Bytes that can be read in any range. */
interface Source {
  size: number
  mime: string
  /**
   * Both ends are included, as in an HTTP range: `read(0, 9)` gives ten bytes.
   */
  read: (start: number, end: number) => Readable
}

interface Ticket {
  token: string
  expiresAt: number
  /** Undefined for an upload that has not arrived yet. */
  source?: Source
  /** What was announced for an upload. */
  upload?: { size: number; mime: string }
}

/** Takes and gives the bytes of files over HTTP. Each address is good for one file and one hour. */
export class ByteServer {
  readonly #tickets = new Map<string, Ticket>()
  /**
   * Holds the promise rather than the path, so that uploads arriving together share one folder.
   */
  #folder: Promise<string> | undefined
  readonly #origin: () => string
  readonly #content: Pick<NodeContent, 'describeBytes' | 'readBytes'>

  /** `origin` returns the node's own address, such as "http://127.0.0.1:4000/". */
  constructor(origin: () => string, content: Pick<NodeContent, 'describeBytes' | 'readBytes'>) {
    this.#origin = origin
    this.#content = content
  }

  /** The command "upload.begin". */
  begin({ mime, size }: Frame): Frame {
    // Written as `!(size > 0)` so that NaN is refused too, which `size <= 0` would let through.
    if (typeof size !== 'number' || !(size > 0)) throw new Refused('bad_request', 'no size')
    return this.#issue({ upload: { size, mime: textOf(mime) } })
  }

  /** The command "file.open". */
  async open({ chat, file }: Frame): Promise<Frame> {
    // The generator below has its own `this`, so it needs the content in a variable.
    const content = this.#content
    const id = textOf(file)
    const description = await content.describeBytes(textOf(chat), id)
    if (!description) throw new Refused('not_found', 'the file is unknown')
    async function* pieces(start: number, end: number) {
      // `end` is included, hence the `+ 1` in the length. From 0 to 2,500,000 the pieces are
      // 1,048,576, 1,048,576 and 402,849 bytes long. Each is read only when the stream asks for
      // more.
      for (let at = start; at <= end; at += PIECE_BYTES)
        yield await content.readBytes(id, at, Math.min(PIECE_BYTES, end + 1 - at))
    }
    const read = (start: number, end: number) => Readable.from(pieces(start, end))
    return this.#issue({ source: { ...description, read } })
  }

  /** Returns the address at which the engine reads an attachment of "file.send". */
  attachmentUrl({ staged, path }: Frame): string {
    const id = textOf(staged) || this.#issueForPath(textOf(path))
    const ticket = this.#tickets.get(id)
    // A ticket from `begin` has no source until its bytes have arrived in full. An id that `reset`
    // has dropped ends here too.
    if (!ticket?.source) throw new Refused('not_found', 'the upload has not arrived')
    return new URL(`bytes/${id}?t=${ticket.token}`, this.#origin()).href
  }

  #issueForPath(path: string): string {
    try {
      // A missing path makes `statSync` throw, and a folder throws here, so both end in the same
      // refusal. It names only the last part of the path.
      if (!statSync(path).isFile()) throw new Error('not a file')
    } catch {
      throw new Refused('not_found', `no file "${basename(path)}"`)
    }
    return this.#issue({ source: sourceOf(path) }).id
  }

  #issue(ticket: Omit<Ticket, 'token' | 'expiresAt'>) {
    const id = randomBytes(12).toString('hex')
    const token = randomBytes(24).toString('base64url')
    const expiresAt = Date.now() + TICKET_MS
    this.#tickets.set(id, { ...ticket, token, expiresAt })
    // The address comes without the token. The caller adds it as `t` or sends it as a bearer
    // header.
    return { id, url: `/bytes/${id}`, token, expiresAt: new Date(expiresAt).toISOString() }
  }

  /** Forgets everything that was uploaded or is being read. */
  reset(): void {
    // Stored files stay on disk until `close`, and a transfer that is already running goes on,
    // since it holds its own source.
    this.#tickets.clear()
  }

  /** Ends all tickets, as their time does. */
  expireTickets(): void {
    // The entries stay in the map, so their holders hear "expired" and not "unknown ticket".
    for (const ticket of this.#tickets.values()) ticket.expiresAt = 0
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The page has another origin. The ticket is what gives access.
    response.setHeader('access-control-allow-origin', '*')
    response.setHeader('access-control-allow-headers', 'authorization, content-type, range')
    response.setHeader('access-control-expose-headers', 'content-range, content-length')
    // A browser's preflight request carries no ticket, so it must be answered before the check.
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    // Not parsed as an address: any page can ask for "//", which is none, and would end the node.
    const [path = '', query] = (request.url ?? '').split('?')
    const ticket = this.#tickets.get(path.replace('/bytes/', ''))
    const token =
      new URLSearchParams(query).get('t') ?? request.headers.authorization?.replace('Bearer ', '')
    // An unknown id and a wrong token get the same answer, which does not reveal whether the id
    // exists.
    if (!ticket || ticket.token !== token) return refuse(response, 403, 'unknown ticket')
    if (ticket.expiresAt < Date.now()) return refuse(response, 403, 'the ticket has expired')
    try {
      if (request.method === 'POST') await this.#receive(request, response, ticket)
      else if (ticket.source) await serve(request, response, ticket.source)
      else refuse(response, 404, 'the upload has not arrived')
    } catch (error) {
      // Players end a request as soon as they have read enough.
      if (!response.destroyed) console.error('[node] bytes:', error)
      // Once the headers are out, the status cannot change. Breaking the connection shows the
      // reader that the body is incomplete.
      if (response.headersSent) response.destroy()
      else refuse(response, 502, 'the bytes cannot be read')
    }
  }

  async #receive(
    request: IncomingMessage,
    response: ServerResponse,
    ticket: Ticket,
  ): Promise<void> {
    const { upload } = ticket
    if (!upload) return refuse(response, 405, 'not an upload')
    this.#folder ??= mkdtemp(join(tmpdir(), 'kiv-node-'))
    // Each POST gets a file of its own, so sending an upload again does not overwrite one that is
    // being read.
    const path = join(await this.#folder, randomBytes(12).toString('hex'))
    await pipeline(request, createWriteStream(path))
    const { size } = await stat(path)
    // A wrong size leaves the ticket's source as it was, so the page can send the bytes again. If
    // 10 bytes were announced and 7 arrive, the reason says "7 of 10 bytes came".
    if (size !== upload.size) return refuse(response, 400, `${size} of ${upload.size} bytes came`)
    ticket.source = sourceOf(path, upload.mime)
    response.writeHead(204).end()
  }

  async close(): Promise<void> {
    if (this.#folder) await rm(await this.#folder, { recursive: true, force: true })
  }
}

/**
 * The size is taken once, here, and ranges are later measured against it.
 */
const sourceOf = (path: string, mime = ''): Source => ({
  size: statSync(path).size,
  mime,
  read: (start, end) => createReadStream(path, { start, end }),
})

function refuse(response: ServerResponse, status: number, reason: string): void {
  response.writeHead(status, { 'content-type': 'text/plain' }).end(reason)
}

async function serve(
  request: IncomingMessage,
  response: ServerResponse,
  { size, mime, read }: Source,
): Promise<void> {
  response.setHeader('accept-ranges', 'bytes')
  response.setHeader('content-type', mime || 'application/octet-stream')
  // Understands one range with a given start. Other forms, such as "bytes=-500" or a list, do not
  // match and get the whole file with status 200.
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '') ?? []
  const start = Number(from ?? 0)
  // With 1000 bytes, "bytes=200-" ends at 999, and so does "bytes=900-5000". A start of 1000 lies
  // beyond that and gets 416.
  const end = Math.min(to ? Number(to) : size - 1, size - 1)
  if (from !== undefined && start > end) {
    response.setHeader('content-range', `bytes */${size}`)
    return refuse(response, 416, 'beyond the end')
  }
  response.setHeader('content-length', end - start + 1)
  if (from !== undefined) response.setHeader('content-range', `bytes ${start}-${end}/${size}`)
  response.writeHead(from === undefined ? 200 : 206)
  // For an empty file `end` is -1, which is no range that could be read.
  if (size === 0) return void response.end()
  await pipeline(read(start, end), response)
}
