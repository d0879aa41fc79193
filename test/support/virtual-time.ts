import { onTestFinished, vi } from 'vitest'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { clock } from './until'

const { setImmediate } = globalThis
const CRYPTO_CALLS = [
  'decrypt',
  'deriveBits',
  'deriveKey',
  'digest',
  'encrypt',
  'exportKey',
  'generateKey',
  'importKey',
  'sign',
  'verify',
] as const
/** Enough turns of the event loop for a handshake over a local socket, which is not observed. */
const QUIET_TURNS = 10

/** Where the previous test's clock stopped. Event times never go back within a process. */
let latest = 0

const nextTurn = (): Promise<void> => new Promise((resolve) => setImmediate(resolve))

/**
 * Replaces the clock until the test ends. Time stands still while the database or the cryptography
 * is at work or a module is being loaded, and otherwise jumps to the next timer, so waiting costs
 * nothing.
 *
 * Afterwards, events are dated by the virtual clock until the real one has caught up: all of them fall
 * into the same millisecond. Tests in the same file that compare such times must use this too.
 */
export function useVirtualTime(): void {
  vi.useFakeTimers({
    now: Math.max(Date.now(), latest + 1000),
    toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  })
  const work = watchWork()
  let isRunning = true
  clock.isVirtual = true
  const running = (async () => {
    for (let quiet = 0; isRunning;) {
      const before = work.started
      await Promise.allSettled(work.pending)
      await nextTurn()
      quiet = work.started === before && !work.pending.size ? quiet + 1 : 0
      if (quiet < QUIET_TURNS) continue
      quiet = 0
      await vi.dynamicImportSettled()
      if (work.started === before) vi.advanceTimersToNextTimer()
    }
  })()
  onTestFinished(async () => {
    isRunning = false
    await running
    latest = Date.now()
    work.stop()
    vi.useRealTimers()
    clock.isVirtual = false
  })
}

/** Moves the date ahead, also that of the relays. */
export function moveDate(ms: number): void {
  vi.setSystemTime(Date.now() + ms)
  const told = vi.spyOn(clockOffsets, 'dateForErasing').mockImplementation(Date.now)
  onTestFinished(() => told.mockRestore())
}

/** Wraps WebCrypto and `setImmediate` (used by the test database) to track their pending calls. */
function watchWork() {
  const { subtle } = globalThis.crypto
  const originals = Object.fromEntries(CRYPTO_CALLS.map((name) => [name, subtle[name]]))
  const work = {
    started: 0,
    pending: new Set<Promise<unknown>>(),
    stop() {
      Object.assign(subtle, originals)
      Object.assign(globalThis, { setImmediate })
    },
  }
  const watched = Object.entries(originals).map(([name, original]) => [
    name,
    (...args: unknown[]) => {
      const call: Promise<unknown> = Reflect.apply(original, subtle, args)
      const forget = () => work.pending.delete(call)
      work.started++
      work.pending.add(call)
      call.then(forget, forget)
      return call
    },
  ])
  Object.assign(subtle, Object.fromEntries(watched))
  Object.assign(globalThis, {
    setImmediate(...args: Parameters<typeof setImmediate>) {
      work.started++
      return setImmediate(...args)
    },
  })
  return work
}
