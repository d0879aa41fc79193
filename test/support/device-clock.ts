import { AsyncLocalStorage } from 'node:async_hooks'
import { onTestFinished } from 'vitest'

/** The clock of one device. */
export interface DeviceClock {
  /** How far it is ahead of the others (ms). */
  aheadMs: number
  /** The last time that it has given (µs). */
  last: number
  /** What the device has measured of its relays' clocks, by the class that does so. */
  measured?: object
}

const running = new AsyncLocalStorage<DeviceClock>()

export const clockAhead = (aheadMs: number): DeviceClock => ({ aheadMs, last: 0 })

/** Runs a device's code by its own clock, and with it all that the code starts. */
export const byClock = <Result>(clock: DeviceClock | undefined, work: () => Result): Result =>
  clock ? running.run(clock, work) : work()

/**
 * Gives each device that runs under `byClock` its own `Date` until the test ends. A test file that uses
 * it also has to mock three modules, see `mockTime`, `mockSteadyNow` and `mockRelayClock`.
 */
export function useDeviceClocks(): void {
  const { Date: Shared, setInterval, setTimeout } = globalThis
  class DeviceDate extends Shared {
    constructor(...parameters: unknown[]) {
      // The parameters are passed on as they came, whichever overload they belong to.
      super(...((parameters.length ? parameters : [DeviceDate.now()]) as [number]))
    }
    static override now = () => Shared.now() + (running.getStore()?.aheadMs ?? 0)
  }
  // Fake timers run their callbacks in the async context of the test that advances the clock, and not in
  // that of the device that has set the timer.
  const bound =
    <Timer>(start: (callback: () => void, ms?: number) => Timer) =>
    (callback: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) =>
      start(
        AsyncLocalStorage.bind(() => callback(...args)),
        ms,
      )
  const timers = { setInterval: bound(setInterval), setTimeout: bound(setTimeout) }
  Object.assign(globalThis, { Date: DeviceDate, ...timers })
  onTestFinished(() => void Object.assign(globalThis, { Date: Shared, setInterval, setTimeout }))
}

/** For `vi.mock(import('@/protocol/time'), mockTime)`. */
export async function mockTime(importOriginal: () => Promise<typeof import('@/protocol/time')>) {
  const original = await importOriginal()
  return {
    ...original,
    nowMicroseconds() {
      const clock = running.getStore()
      if (!clock) return original.nowMicroseconds()
      clock.last = Math.max(Date.now() * 1000, clock.last + 1)
      return clock.last
    },
  }
}

/** For `vi.mock(import('@/base/steady-now'), mockSteadyNow)`. No single device's clock goes back. */
export const mockSteadyNow = () => ({ steadyNow: () => Date.now() })

/** For `vi.mock(import('@/storage/messages/relay-clock'), mockRelayClock)`. */
export async function mockRelayClock(
  importOriginal: () => Promise<typeof import('@/storage/messages/relay-clock')>,
) {
  const original = await importOriginal()
  const { applyClockOffset } = await import('@/storage/messages/order')
  const { nowMicroseconds } = await import('@/protocol/time')
  const { RelayClocks, CLOCK_MAX_DELAY_US } = original
  const own = () => {
    const clock = running.getStore()
    if (!clock) return original.clockOffsets
    clock.measured ??= new RelayClocks()
    return clock.measured as InstanceType<typeof RelayClocks>
  }
  const orderKeyNow = (chatId: string) => {
    const now = nowMicroseconds()
    return applyClockOffset(now, own().peek(now, chatId))
  }
  return {
    ...original,
    clockOffsets: new Proxy(original.clockOffsets, {
      // Services keep some of these functions, so each call looks for the clock of its own device.
      get:
        (_, name) =>
        (...parameters: unknown[]): unknown =>
          (Reflect.get(own(), name) as (...all: unknown[]) => unknown).apply(own(), parameters),
    }),
    orderKeyNow,
    accountTimeNow: () => applyClockOffset(nowMicroseconds(), own().leastOffset()),
    latestOrderKey: (chatId: string) => orderKeyNow(chatId) + CLOCK_MAX_DELAY_US,
  }
}
