import { watch } from 'vue'
import type { QueueSource } from '@/client/contract/types'
import { getShellBridge } from '@/platform/native/plugins'
import { chatContract } from '@/stores/chat/chat-contract'
import { playbackMode } from './playback-mode'
import type { Queue } from './play-queue'
import type { PlaybackMode, Track } from './types'

// On an Android phone, the local node can run the queue by itself while the page sleeps.

let nodeQueueRuns = false

export function endNodeQueue(): void {
  nodeQueueRuns = false
}

/** Lets the node run a track's queue from there on. Returns undefined if the page has to do it. */
export async function startNodeQueue(
  track: Pick<Track, 'fileId' | 'chatId'> & { queue: Pick<Queue, 'source'> },
  mode: PlaybackMode,
): Promise<{ chat: string; file: string } | undefined> {
  nodeQueueRuns = false
  const { source: wanted } = track.queue
  if (!wanted || getShellBridge()?.platform !== 'android') return undefined
  const contract = chatContract()
  if (!contract.supports('queue.start')) return undefined
  const from = { chat: track.chatId, file: track.fileId }
  const sources: QueueSource[] = [wanted]
  // The node may not know the playlist yet.
  if (wanted.kind === 'playlist') sources.push({ kind: 'chat', chat: track.chatId })
  for (const source of sources) {
    const answer = await contract.command('queue.start', { source, from, mode })
    if (answer.ok) {
      nodeQueueRuns = true
      return from
    }
    if (answer.code === 'not-found') continue
    console.warn(`[Очередь] узел не взял очередь (${answer.code}):`, answer.message)
    return undefined
  }
  console.warn('[Очередь] записи нет ни в одном источнике — очередь ведёт страница')
  return undefined
}

/** Passes a change of mode on to a running node queue. */
export async function forwardQueueMode(mode: PlaybackMode): Promise<void> {
  if (!nodeQueueRuns) return
  const answer = await chatContract().command('queue.mode', { mode })
  if (!answer.ok) console.warn(`[Очередь] узел не принял вид (${answer.code}):`, answer.message)
}

watch(playbackMode, (mode) => void forwardQueueMode(mode))
