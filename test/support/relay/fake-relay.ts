import { onTestFinished, vi } from 'vitest'
import { PoolRouter } from '@/relay/router'
import { silenceLog } from './relay-client'

/** A relay without a network, in a time that the test moves. It takes every call and answers every text. */
class QuietLine {
  isUp = true
  answers = true
  /** When sockets were opened, in milliseconds. */
  readonly openings: number[] = []
  /** Says something to the client. */
  say = (): void => {}
  /** Ends the newest socket. */
  cut = (): void => {}
}

/** A router whose every socket leads to one quiet line. */
export function routerOnQuietLine() {
  const line = new QuietLine()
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

const socketTo = (line: QuietLine) =>
  class {
    readyState = 0
    bufferedAmount = 0
    onopen?: () => void
    onerror?: () => void
    onclose?: (event: object) => void
    onmessage?: (event: object) => void

    constructor() {
      line.openings.push(Date.now())
      line.say = () => this.onmessage?.({ data: '{"type":"pong"}' })
      line.cut = () => this.onclose?.({})
      queueMicrotask(() => {
        if (line.isUp) {
          this.readyState = 1
          return this.onopen?.()
        }
        this.onerror?.()
        this.onclose?.({})
      })
    }

    send(): void {
      if (line.answers) queueMicrotask(line.say)
    }

    close(): void {
      this.readyState = 3
    }
  }
