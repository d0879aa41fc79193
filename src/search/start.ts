import { shallowRef } from 'vue'
import { db } from '@/storage/database'
import { storagePorts } from '@/storage/ports'
import { messageSearchIndex } from './message-index'

/**
 * How long the first sweep waits in an account with many chats, unless the index is not complete yet.
 * It keeps the database busy for seconds there, while the chats catch up and the user opens them.
 */
const SWEEP_DELAY_MS = 60_000
const MANY_CHATS = 50
const IDLE_TIMEOUT_MS = 5000
/** Fallback delay for browsers without `requestIdleCallback`. */
const IDLE_DELAY_MS = 1500

/**
 * True while the index is catching up with the timeline. Searches may miss older messages
 * meanwhile.
 */
export const searchIndexBuilding = shallowRef(false)
/** True if the index failed to start or to catch up. Searches may then miss messages. */
export const searchIndexFailed = shallowRef(false)

let started = false
let sweepTimer: ReturnType<typeof setTimeout> | undefined

/** Starts the page's message index, unless a local node handles search. */
export async function startMessageSearch(): Promise<void> {
  if (started) return
  searchIndexFailed.value = false
  if (storagePorts.get().node?.()) return
  started = true
  let delayMs = 0
  try {
    await messageSearchIndex.ensureVersion()
    messageSearchIndex.attach()
    const isComplete = await messageSearchIndex.isComplete()
    if (isComplete && (await db.chats.count()) >= MANY_CHATS) delayMs = SWEEP_DELAY_MS
  } catch (error) {
    console.error('[search] The message index did not start:', error)
    started = false
    searchIndexFailed.value = true
    return
  }
  searchIndexBuilding.value = !delayMs
  sweepTimer = setTimeout(() => whenIdle(() => void sweep()), delayMs)
}

export function stopMessageSearch(): void {
  if (!started) return
  messageSearchIndex.detach()
  clearTimeout(sweepTimer)
  searchIndexBuilding.value = false
  started = false
}

async function sweep(): Promise<void> {
  searchIndexBuilding.value = true
  try {
    const swept = await messageSearchIndex.sweepAll()
    if (Object.values(swept).some(Boolean)) console.info('[search] Messages swept:', swept)
    const described = await messageSearchIndex.describeFiles()
    if (described) console.info('[search] Files described:', described)
  } catch (error) {
    console.warn('[search] The sweep of messages failed:', error)
    searchIndexFailed.value = true
  } finally {
    searchIndexBuilding.value = false
  }
}

function whenIdle(work: () => void): void {
  if ('requestIdleCallback' in globalThis) requestIdleCallback(work, { timeout: IDLE_TIMEOUT_MS })
  else setTimeout(work, IDLE_DELAY_MS)
}
