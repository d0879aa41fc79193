import { shallowRef } from 'vue'
import { storagePorts } from '@/storage/ports'
import { messageSearchIndex } from './message-index'

const IDLE_TIMEOUT_MS = 5000
/** Fallback delay for browsers without `requestIdleCallback`. */
const IDLE_DELAY_MS = 1500

/**
 * True while the index is catching up with the timeline. Searches may miss older messages
 * meanwhile.
 */
export const searchIndexBuilding = shallowRef(false)
/** True if the index failed to start. Searches may then miss recent messages. */
export const searchIndexFailed = shallowRef(false)

let started = false

/** Starts the page's message index, unless a local node handles search. */
export async function startMessageSearch(): Promise<void> {
  if (started) return
  searchIndexFailed.value = false
  if (storagePorts.get().node?.()) return
  started = true
  try {
    await messageSearchIndex.ensureVersion()
    messageSearchIndex.attach()
  } catch (error) {
    console.error('[search] The message index did not start:', error)
    started = false
    searchIndexFailed.value = true
    return
  }
  searchIndexBuilding.value = true
  whenIdle(() => void sweep())
}

export function stopMessageSearch(): void {
  if (started) messageSearchIndex.detach()
  started = false
}

async function sweep(): Promise<void> {
  try {
    const swept = await messageSearchIndex.sweepAll()
    if (Object.values(swept).some(Boolean)) console.info('[search] Messages swept:', swept)
    const described = await messageSearchIndex.describeFiles()
    if (described) console.info('[search] Files described:', described)
  } catch (error) {
    console.warn('[search] The sweep of messages failed:', error)
  } finally {
    searchIndexBuilding.value = false
  }
}

function whenIdle(work: () => void): void {
  if ('requestIdleCallback' in globalThis) requestIdleCallback(work, { timeout: IDLE_TIMEOUT_MS })
  else setTimeout(work, IDLE_DELAY_MS)
}
