import { watch } from 'vue'
import { nodeFacade } from '@/client/node/current-node'
import type { QueueSource } from '@/client/contract/types'
import { getShellBridge } from '@/platform/native/plugins'
import { fileStorePorts } from '@/stores/files/ports'
import { playbackMode } from './playback-mode'
import type { PlaybackMode } from './types'

// On an Android phone, the local node can run the queue by itself while the page sleeps.

let playlist: (QueueSource & { kind: 'playlist' }) | null = null
let chat: string | null = null
let nodeQueueRuns = false

/** Sets the playlist that is playing, or null if the node cannot run it. */
export function setQueueSource(source: typeof playlist): void {
  playlist = source
}

/** Sets the chat on screen. */
export function setQueueChat(chatId: string | null): void {
  chat = chatId
}

export const nodeQueueUsable = (): boolean =>
  Boolean(playlist ?? chat) && getShellBridge()?.platform === 'android' && nodeFacade() !== null

export function endNodeQueue(): void {
  nodeQueueRuns = false
}

/** Lets the node run the queue from a file on. Returns undefined if the page has to do it. */
export async function startNodeQueue(
  fileId: string,
  mode: PlaybackMode,
): Promise<{ chat: string; file: string } | undefined> {
  nodeQueueRuns = false
  const node = nodeFacade()
  if (!node || !nodeQueueUsable()) return undefined
  const fileChat = fileStorePorts.get().nodeFiles?.chatOf(fileId) ?? chat
  if (!fileChat) {
    console.warn('[Очередь] чат записи не известен — очередь ведёт страница')
    return undefined
  }
  const from = { chat: fileChat, file: fileId }
  const sources: (QueueSource | null)[] = [playlist, chat ? { kind: 'chat', chat } : null]
  for (const source of sources) {
    if (!source) continue
    const answer = await node.command('queue.start', { source, from, mode })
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
  const answer = await nodeFacade()?.command('queue.mode', { mode })
  if (answer && !answer.ok)
    console.warn(`[Очередь] узел не принял вид (${answer.code}):`, answer.message)
}

watch(playbackMode, (mode) => void forwardQueueMode(mode))
