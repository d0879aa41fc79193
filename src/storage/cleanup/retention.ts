import { KeyedQueue } from '@/base/keyed-queue'
import { eraseChatBefore, NOTHING_ERASED, type EraseCounts } from './erasure'
import { clockOffsets } from '../messages/relay-clock'
import type { RetentionRule } from '../schema'
import type { ChatTables } from '../db/tables'

const DAY = 86_400_000

type Rule = RetentionRule | null | undefined

export interface RetentionRun {
  db: ChatTables
  ruleOf: (chatId: string) => Rule | Promise<Rule>
  nowMs?: number
}

/** Returns the time (ms since 1970) before which history is erased, or 0 to keep everything. */
export function retentionCutoff(rule: Rule, now: number): number {
  const horizon = rule?.horizonDays ?? 0
  if (!rule || rule.forever || !(horizon > 0)) return 0
  return now - Math.max(horizon, rule.days ?? 0) * DAY
}

export async function runRetentionErase(run: RetentionRun, chatId: string): Promise<EraseCounts> {
  const { db, ruleOf, nowMs = clockOffsets.dateForErasing() } = run
  const cutoff = chatId && nowMs ? retentionCutoff(await ruleOf(chatId), nowMs) : 0
  if (!(cutoff > 0)) return { ...NOTHING_ERASED }

  const counts = await eraseChatBefore(db, chatId, cutoff)
  await markRetentionErased(db, chatId, cutoff, counts)
  return counts
}

/** Records on the chat the time up to which its history was erased. That time never moves back. */
export async function markRetentionErased(
  db: ChatTables,
  chatId: string,
  cutoff: number,
  { messages, events, files }: EraseCounts,
): Promise<void> {
  if (!messages && !events && !files) return
  try {
    await db.chats
      .where('id')
      .equals(chatId)
      .modify((chat) => {
        if (!((chat.retentionErasedUntilMs ?? 0) >= cutoff)) chat.retentionErasedUntilMs = cutoff
      })
  } catch (error) {
    const end = chatId.slice(-12)
    console.warn(`[Срок хранения] граница убранного не записана для ${end}:`, error)
  }
}

const erasures = new KeyedQueue()

/**
 * Resolves once no retention erase of the chat is running. Each records only at its end what it has
 * erased.
 */
export const whenErased = (db: ChatTables, chatId: string): Promise<void> =>
  erasures.run(chatId, async () => {}, db)

/** Runs a retention erase in the background and logs the outcome. */
export function scheduleRetentionErase(run: RetentionRun, chatId: string): void {
  const end = chatId.slice(-12)
  const erasure = erasures.run(chatId, () => runRetentionErase(run, chatId), run.db)
  erasure.then(
    ({ messages, events, chunks, files, blobs }) => {
      if (!messages && !events && !files) return
      console.log(
        `[Срок хранения] чат ${end}: снято сообщений ${messages}, событий ${events}, ` +
          `чанков ${chunks}, вложений ${files}, кусков ${blobs}`,
      )
    },
    (error: unknown) => console.warn(`[Срок хранения] чат ${end} не убран:`, error),
  )
}

export const applyChatRetention = (db: ChatTables, chatId: string, rule: Rule): void =>
  scheduleRetentionErase({ db, ruleOf: () => rule }, chatId)
