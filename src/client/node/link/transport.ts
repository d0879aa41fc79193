import { Listeners } from '@/base/listeners'

const RETRY_MS = 500
const FIRST_BACKOFF_MS = 100
const LONGEST_BACKOFF_MS = 1000

/** Where the local node listens. Without a URL there is a reason, such as "no-binary". */
export type NodeEndpoint = { url: string } | { url?: undefined; reason: string }

export interface NodeTransport {
  /** Sends a frame, or drops it if no socket is open. */
  send(frame: object): void
  onFrame(listener: (frame: unknown) => void): () => void
  onOpen(listener: () => void): () => void
  /** Calls the listener when an open socket closes by itself. */
  onClose(listener: () => void): () => void
  /** Closes the socket and connects again, after a pause if one is given. */
  drop(pauseMs?: number): void
  close(): void
}

/** Keeps one WebSocket to the local node open. The node may come back under another address. */
export function nodeTransport(
  findEndpoint: () => Promise<NodeEndpoint>,
  { retryMs = RETRY_MS, createSocket = (url: string) => new WebSocket(url) } = {},
): NodeTransport {
  const frames = new Listeners<[frame: unknown]>('[nodeLink] A frame listener failed:')
  const opens = new Listeners('[nodeLink] An open listener failed:')
  const closes = new Listeners('[nodeLink] A close listener failed:')
  let socket: WebSocket | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let isClosed = false
  /** How often a socket has closed since one was open. */
  let failures = 0

  function connectAfter(ms: number): void {
    clearTimeout(timer)
    if (!isClosed) timer = setTimeout(() => void connect(), ms)
  }

  async function connect(): Promise<void> {
    const endpoint = await findEndpoint().catch(() => undefined)
    if (isClosed || socket) return
    try {
      if (!endpoint?.url) throw new Error('The node has no address')
      follow(createSocket(endpoint.url))
    } catch {
      connectAfter(retryMs)
    }
  }

  function follow(opened: WebSocket): void {
    socket = opened
    let wasOpen = false
    opened.onopen = () => {
      if (socket !== opened) return
      wasOpen = true
      failures = 0
      opens.emit()
    }
    opened.onmessage = ({ data }) => {
      if (socket !== opened) return
      const frame = parse(data)
      if (frame !== undefined) frames.emit(frame)
    }
    opened.onclose = () => {
      if (socket !== opened) return
      socket = undefined
      connectAfter(Math.min(FIRST_BACKOFF_MS * 2 ** failures++, LONGEST_BACKOFF_MS))
      if (wasOpen) closes.emit()
    }
  }

  /** Forgets the socket first, so that its own close event starts nothing. */
  function abandonSocket(): boolean {
    const abandoned = socket
    socket = undefined
    abandoned?.close()
    return abandoned !== undefined
  }

  void connect()
  return {
    send(frame) {
      if (socket && socket.readyState === socket.OPEN) socket.send(JSON.stringify(frame))
    },
    onFrame: (listener) => frames.add(listener),
    onOpen: (listener) => opens.add(listener),
    onClose: (listener) => closes.add(listener),
    drop(pauseMs = 0) {
      if (abandonSocket()) connectAfter(pauseMs)
    },
    close() {
      isClosed = true
      clearTimeout(timer)
      abandonSocket()
    },
  }
}

function parse(text: unknown): unknown {
  try {
    return JSON.parse(String(text))
  } catch {
    return undefined
  }
}
