import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { parseTransport } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { isWrittenHere } from '../receive/event-log'
import { directPeerOf, enhancedRecipients } from './recipients'
import { sendFileEnvelope } from './publish'
import { openOwn, unsealed } from './sign-again'

const DAY_MS = 86_400_000

/**
 * Direct chats whose other person can read all announcements of files, and when that person joined (ms).
 * If they leave, what is announced until their return is unreadable for them again.
 */
const settledIn = perOwner<ChatContext, Map<string, number>>(() => new Map())

/**
 * Announces the files of a direct chat again that were sent while the other person was not in it. Their
 * messages have waited, but the announcements were encrypted for the sender alone. Call it before such a
 * message is sent.
 */
export async function announceFilesAgain(context: ChatContext, chatId: string): Promise<void> {
  const { db, identities } = context
  const settled = settledIn(context)
  const sender = await identities.findSpeaker(chatId)
  const peerDid = directPeerOf(await db.chats.get(chatId), sender?.did)
  const peer = peerDid && (await anySeatOf(context, chatId, peerDid))
  if (!peer || !peer.hotPublicKey) return
  const joinedAt = Number(peer.hotKeyAt)
  if (settled.get(chatId) === joinedAt) return
  settled.set(chatId, joinedAt)
  if (Date.now() - joinedAt > DAY_MS) return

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
