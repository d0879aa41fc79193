import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { parseTransport } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { isWrittenHere } from '../receive/event-log'
import { enhancedRecipients } from './recipients'
import { sendFileEnvelope } from './publish'
import { openOwn, unsealed } from './sign-again'

const DAY_MS = 86_400_000

/** Direct chats whose other person can read all announcements of files. */
const settledIn = perOwner<ChatContext, Set<string>>(() => new Set())

/**
 * Announces the files of a direct chat again that were sent before the other person had joined. Their
 * messages have waited, but the announcements were encrypted for the sender alone. Call it before such a
 * message is sent.
 */
export async function announceFilesAgain(context: ChatContext, chatId: string): Promise<void> {
  const { db, identities } = context
  const settled = settledIn(context)
  const { targetDid } = (!settled.has(chatId) && (await db.chats.get(chatId))) || {}
  const peer = targetDid && (await anySeatOf(context, chatId, targetDid))
  if (!peer || !peer.hotPublicKey) return
  settled.add(chatId)
  if (Date.now() - Number(peer.hotKeyAt) > DAY_MS) return

  const sender = await identities.findSpeaker(chatId)
  const { length: readerCount } = await enhancedRecipients(context, chatId, sender, 'FA')
  for (const row of await db.eventsOfTypes(chatId, ['FA', 'FI'])) {
    const transport = parseTransport(row.envelope)
    if (!transport || !isWrittenHere(row)) continue
    const event = await openOwn(context, transport)
    const keys = event?.metadata.k
    if (!event || !Array.isArray(keys) || keys.length >= readerCount) continue
    const whole = unsealed({ ...event.metadata, ...event.content })
    await sendFileEnvelope(context, whole, chatId).catch(
      logError('[ChatService] File not announced:'),
    )
  }
}
