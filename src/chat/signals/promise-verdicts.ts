import type { ChatContext } from '../chat-context'
import {
  type ChatFeature,
  type ChatPromises,
  promiseDecision,
  type PromiseVerdict,
} from '../membership/chat-promises'

/**
 * Returns the features (reactions, read receipts) that the chat's genesis allows. Caches them on
 * the chat's row.
 */
export async function chatPromises(
  { db, membership }: ChatContext,
  chatId: string,
): Promise<ChatPromises> {
  const kept = (await db.chats.get(chatId))?.promises
  if (kept)
    return {
      known: true,
      readReceipts: kept.readReceipts !== false,
      reactions: kept.reactions !== false,
    }

  const facts = await membership.getGenesisFacts(chatId)
  if (!facts) return { known: false, reason: 'genesis-unknown' }
  const { promises } = facts
  if (promises.known) {
    const { readReceipts, reactions } = promises
    await db.chats.update(chatId, { promises: { readReceipts, reactions } })
  }
  return promises
}

export const chatSignalVerdict = async (
  context: ChatContext,
  chatId: string,
  feature: ChatFeature,
): Promise<PromiseVerdict> => promiseDecision(await chatPromises(context, chatId), feature)

/**
 * Returns null if the chat allows the feature, or else "deny" or "wait". Pass one `verdicts` map to
 * cache across a batch.
 */
export async function refusedSignal(
  context: ChatContext,
  chatId: string,
  feature: ChatFeature,
  eventId: string,
  verdicts = new Map<ChatFeature, PromiseVerdict>(),
): Promise<'deny' | 'wait' | null> {
  const verdict = verdicts.get(feature) ?? (await chatSignalVerdict(context, chatId, feature))
  verdicts.set(feature, verdict)
  if (verdict === 'deny')
    console.log(
      `[ChatService] ${feature} отвергнут: чат ${chatId.slice(-12)} их не ведёт по обещанию genesis (${eventId})`,
    )
  return verdict === 'allow' ? null : verdict
}
