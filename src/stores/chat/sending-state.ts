import type { SendingEntry } from '@/client/contract/types'

/** The progress of a chat's outgoing files, as one line. */
export interface SendingState {
  fileName: string
  phase: 'encrypting' | 'failed' | 'done'
  /** Set, like `batchCompleted`, only if there are several files. */
  batchTotal?: number
  batchCompleted?: number
  error?: string | undefined
}

/** Names the file in progress, or else the first that failed, or else the last that was sent. */
export function summarizeSendingState(
  rows: readonly Pick<SendingEntry, 'name' | 'phase' | 'error'>[],
): SendingState | null {
  const live = rows.filter(({ phase }) => phase !== 'failed')
  const unfinished = live.filter(({ phase }) => phase !== 'done')
  const batch = live.length > 1 && {
    batchTotal: live.length,
    batchCompleted: live.length - unfinished.length,
  }
  if (unfinished[0]) return { fileName: unfinished[0].name, phase: 'encrypting', ...batch }
  const failed = rows.find(({ phase }) => phase === 'failed')
  if (failed) return { fileName: failed.name, phase: 'failed', error: failed.error }
  const last = live.at(-1)
  return last ? { fileName: last.name, phase: 'done', ...batch } : null
}
