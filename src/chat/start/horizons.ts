import { logError } from '@/base/errors'
import type { ChatDatabase } from '@/storage/database'
import { retentionCutoff } from '@/storage/cleanup/retention'
import type { ChatRow, RetentionRule } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'

type Rule = RetentionRule | undefined

/** Tracks each chat's retention rule, which sets how far back its history is kept. */
export class ChatHorizons {
  readonly #rules = new Map<string, RetentionRule>()
  #stopWatching: (() => void) | undefined

  /**
   * Returns the time (epoch ms) before which a chat's history is not kept, or 0 if all of it is.
   */
  historyHorizonOf(chatId: string, now = Date.now()): number {
    return retentionCutoff(this.#rules.get(chatId), now)
  }

  /** Replaces the retention rules of all chats. Returns true if any rule changed. */
  updateRetentionMap(rules: ReadonlyMap<string, Rule>): boolean {
    const gone = [...this.#rules.keys()].filter((chatId) => !rules.has(chatId))
    const changes = [...rules, ...gone.map((chatId) => [chatId, undefined] as const)]
    return changes.filter(([chatId, rule]) => this.#change(chatId, rule)).length > 0
  }

  async refreshChatHorizons(db: ChatDatabase): Promise<void> {
    this.updateRetentionMap(rulesOf(await db.chats.toArray()))
  }

  /**
   * Keeps the rules in step with the chats table. Every message updates a chat's row, so only
   * changed rows are re-read.
   */
  watchChatHorizons(db: ChatDatabase): () => void {
    this.#stopWatching?.()
    const stop = watchTable('chats', (chatIds) => {
      if (!db.isOpen()) return
      const read = chatIds ? this.#follow(db, chatIds) : this.refreshChatHorizons(db)
      read.catch(logError('[ChatService] Слежение за сроками хранения не удалось:'))
    })
    this.#stopWatching = stop
    return stop
  }

  async #follow(db: ChatDatabase, chatIds: readonly string[]): Promise<void> {
    const chats = await db.chats.bulkGet([...chatIds])
    for (const [at, chatId] of chatIds.entries()) this.#change(chatId, chats[at]?.retention)
  }

  #change(chatId: string, rule: Rule): boolean {
    const known = this.#rules.get(chatId)
    if (isSame(known, rule)) return false
    if (rule) this.#rules.set(chatId, rule)
    else this.#rules.delete(chatId)
    return true
  }
}

const rulesOf = (chats: readonly ChatRow[]): Map<string, Rule> =>
  new Map(chats.map(({ id, retention }) => [id, retention]))

const isSame = (a: Rule, b: Rule): boolean =>
  Boolean(a) === Boolean(b) &&
  a?.forever === b?.forever &&
  a?.days === b?.days &&
  a?.horizonDays === b?.horizonDays
