import {
  type AutoDownloadContext,
  autoDownloadDecision,
  type AutoDownloadRefusal,
} from '@/files/auto/auto-download-decision'
import type { FileEntry, StopWatch } from '../../contract/types'

export interface NodeAutoDownloadDeps {
  /** The chats whose files are known when this starts. */
  chats: Iterable<string>
  filesOf: (chatId: string) => readonly FileEntry[]
  onChanged: (listener: (chatId: string) => void) => StopWatch
  context: () => AutoDownloadContext
  /** Has the node download a file. */
  ask: (chatId: string, fileId: string) => Promise<void>
  /** Told why a file is not downloaded. */
  note?: (fileId: string, reason: AutoDownloadRefusal | 'refused') => void
  /** How many downloads may run at a time. */
  atOnce?: number
}

/**
 * Has the node download the announced files that the user's settings admit, for a node that does
 * not do so by itself. Each file is considered once. Returns a stop function.
 */
export function startNodeAutoDownload({
  chats,
  filesOf,
  onChanged,
  context,
  ask,
  note,
  atOnce = 2,
}: NodeAutoDownloadDeps): StopWatch {
  const seen = new Set<string>()
  const queue: { chatId: string; id: string }[] = []
  let running = 0

  function pump(): void {
    while (running < atOnce) {
      const next = queue.shift()
      if (!next) return
      running++
      ask(next.chatId, next.id)
        .catch((error: unknown) => {
          console.warn('[Автозагрузка] узел не привёл байты', next.id, error)
          note?.(next.id, 'refused')
        })
        .finally(() => {
          running--
          pump()
        })
    }
  }

  function consider(chatId: string): void {
    const now = context()
    for (const { id, mime, size, state, deleted, partOf, createdAt } of filesOf(chatId)) {
      if (seen.has(id) || deleted || partOf) continue
      seen.add(id)
      const file = { mime, size, state, hasBody: true, announcedAtMs: createdAt.getTime() }
      const decision = autoDownloadDecision(file, now)
      if (decision.download) queue.push({ chatId, id })
      else if (decision.reason !== 'already-here') note?.(id, decision.reason)
    }
    pump()
  }

  const stop = onChanged(consider)
  for (const chatId of chats) consider(chatId)
  return () => {
    stop()
    queue.length = 0
  }
}
