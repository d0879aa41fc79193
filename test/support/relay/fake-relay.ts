import { onTestFinished, vi } from 'vitest'
import { PoolRouter } from '@/relay/router'
import { silenceLog } from './relay-client'

/**
 * An in-memory relay for tests with fake timers. By default it accepts every connection and replies
 * to every frame with a pong.
 */
class FakeRelay {
  isUp = true
  /** Whether sockets stay in the opening state, as on a network that swallows everything. */
  isUnreachable = false
  answers = true
  /** The time at which each socket was opened, in milliseconds. */
  readonly openings: number[] = []
  /** Sends a pong to the client. */
  sendPong = (): void => {}
  /** Closes the newest socket. */
  cut = (): void => {}
}

/** Creates a router whose sockets all connect to one fake relay, and enables fake timers. */
export function routerWithFakeRelay() {
  const line = new FakeRelay()
  vi.useFakeTimers()
  vi.stubGlobal('WebSocket', socketTo(line))
  silenceLog()
  const router = new PoolRouter({}, { db: { getCachedPeers: async () => [] } as never })
  onTestFinished(() => {
    router.halt()
    vi.useRealTimers()
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
  })
  return { line, router }
}

const socketTo = (line: FakeRelay) =>
  class {
    readyState = 0
    bufferedAmount = 0
    onopen?: () => void
    onerror?: () => void
    onclose?: (event: object) => void
    onmessage?: (event: object) => void

    constructor() {
      line.openings.push(Date.now())
      line.sendPong = () => this.onmessage?.({ data: '{"type":"pong"}' })
      line.cut = () => this.onclose?.({})
      queueMicrotask(() => {
        if (line.isUnreachable) return
        if (line.isUp) {
          this.readyState = 1
          return this.onopen?.()
        }
        this.onerror?.()
        this.onclose?.({})
      })
    }

    send(text: string): void {
      // As in a browser, what was just sent waits in the buffer until the current task has ended.
      this.bufferedAmount += text.length
      setTimeout(() => (this.bufferedAmount -= text.length))
      if (line.answers) queueMicrotask(line.sendPong)
    }

    close(): void {
      this.readyState = 3
    }
  }
