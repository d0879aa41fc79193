import { logError } from '@/base/errors'
import { KeyedQueue } from '@/base/keyed-queue'
import type { ChatContext } from '@/chat/chat-context'
import type { OwnIdentity } from '@/chat/ports'
import { isBuddyIntroduction, type LobbyDescriptor } from '@/protocol/contact/keepers'
import { liveQuery } from '@/storage/db/live-query'
import type { KnockRecord } from '@/storage/schema'
import { checkKeeperIntroduction, handleBuddyIntroduction } from './introduction'

/**
 * Gives access to the first keeper that the lobby sends in answer to our request. It follows the
 * table of knocks, because another tab may have received the introduction. Without an open request,
 * an introduction is an ordinary request for the user. Returns a function that ends the wait.
 */
export function followIntroductions(
  context: ChatContext,
  owner: OwnIdentity,
  lobby: LobbyDescriptor,
): () => void {
  const { db } = context
  const since = new Date()
  const tried = new Set<string>()
  const refusedChats = new Set<string>()
  const turns = new KeyedQueue()
  const ended = new AbortController()
  const { signal } = ended

  async function take(knock: KnockRecord): Promise<void> {
    const check = await checkKeeperIntroduction(knock, lobby, owner.did)
    if (!check.ok) return console.warn('[BuddyBot] Introduction refused:', check.reason)
    const { chatId } = check.introduction.invite
    if (signal.aborted || refusedChats.has(chatId)) return
    // Mark it now, so that the user is not asked while the keeper is being let in.
    await db.knocks.update(knock.id, { status: 'accepted' })
    try {
      const { introduction } = check
      const outcome = await handleBuddyIntroduction(context, knock, introduction, owner, signal)
      if (outcome.handled) return stop()
      if (outcome.reason !== 'buddy_absent') refusedChats.add(chatId)
    } catch (error) {
      console.error('[BuddyBot] The keeper was not given access:', error)
    }
    await db.knocks.update(knock.id, { status: knock.status })
  }

  const { unsubscribe } = liveQuery(() =>
    db.knocks.where('receivedAt').aboveOrEqual(since).toArray(),
  ).subscribe({
    next(knocks) {
      for (const knock of knocks) {
        if (tried.has(knock.id) || !isBuddyIntroduction(knock.content)) continue
        tried.add(knock.id)
        turns
          .run('introductions', () => take(knock))
          .catch(logError('[BuddyBot] The introduction was not handled:'))
      }
    },
    error: (error) => console.error('[BuddyBot] The introductions were not read:', error),
  })
  function stop(): void {
    ended.abort()
    unsubscribe()
  }
  return stop
}
