import { perOwner } from '@/base/per-owner'
import { parseTransport } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'

/** Anybody can send frames that we cannot open, so they must not make us send as often. */
const MIN_INTERVAL_MS = 5000

const lastSentAtOf = perOwner<ChatContext, Map<string, number>>(() => new Map())

/**
 * Sends our join again after a key rotation has left us out. The members who missed the join give us
 * the key once they see it, but their requests for it are encrypted under that very key.
 */
export async function resendOwnJoin(context: ChatContext, chatId: string): Promise<void> {
  const { db, membership, permissions, wsAdapter } = context
  const times = lastSentAtOf(context)
  if (Date.now() - (times.get(chatId) ?? 0) < MIN_INTERVAL_MS) return
  times.set(chatId, Date.now())

  const chat = await db.chats.get(chatId)
  // Without the chat's first events, we cannot tell yet whether our join counts.
  const isNewcomer = chat?.assemblyMissing !== undefined
  const own =
    chat?.keyEpochAt || isNewcomer ? await context.identities.participantOf(chat) : undefined
  if (!own) return
  if (!isNewcomer && !(await permissions.getActiveIntroduction(chatId, own.did))) return
  const first = (await membership.eventsOf(chatId, own.did, ['J'])).at(-1)
  const join = first && parseTransport(first.row.envelope)
  if (join) wsAdapter.sendTransportEnvelopeNoAck(join)
}
