import { onTestFinished } from 'vitest'
import { clockOffsets } from '@/storage/messages/relay-clock'

/** Lets a relay tell the time, so that this device learns how far its clock is ahead. Forgotten when the test ends. */
export function measureClock(aheadMs: number, pool = 'dev'): void {
  const here = Date.now() * 1000
  const there = here - aheadMs * 1000
  clockOffsets.noteRelaySample({ t1: here, t2: there, t3: there, t4: here }, 'relay', [pool])
  onTestFinished(() => clockOffsets.reset())
}
