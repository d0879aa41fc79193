import { Dexie } from 'dexie'
import { CollectionRefusedError } from '@/collections/service/writing'
import { withTabLock } from '@/platform/tabs/with-tab-lock'
import { parseTransport } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { isWrittenHere } from '../receive/event-log'
import { isShared } from '../signals/is-shared'
import { isPeerAbsent } from './absent-peer'
import { applyOwnLogged } from './publish'
import { buildOwnEnvelope } from './sealing'
import { openOwn, unsealed } from './sign-again'
import { isLocked, whenKeysOpen } from './when-keys-open'

const SIGNALS: ReadonlySet<string> = new Set(['RC', 'RX', 'RR'])

/**
 * Repeats the reactions, read receipts and pins that the other person of a direct chat could not read while out of it,
 * if that person is back. They get new ids, since devices that hold the unreadable ones do not ask for those again, but
 * keep their time, so that later changes win.
 */
export async function repeatForReturnedPeer(context: ChatContext, chatId: string): Promise<void> {
  // Before the lock is taken, because another tab may have open keys.
  await whenKeysOpen(context, chatId)
  // All tabs call this at once, but only one may repeat anything.
  const lock = `kiv-repeat-for-peer:${context.db.name}:${chatId}`
  await withTabLock(lock, () => repeat(context, chatId))
}

async function repeat(context: ChatContext, chatId: string): Promise<void> {
  const { db, identities, keys } = context
  const chat = await db.chats.get(chatId)
  const since = chat?.missedByPeerSince
  const own = since && (await identities.seatIdentityOf(chatId))
  if (!own || !(await db.getJoinedIntroduction(chatId, own.id, own.did))) return
  if (await isPeerAbsent(context, chat)) return

  await repeatSignals(context, chatId, since)
  await repeatPins(context, chatId, since)
  // That person may have left again and missed the rest, or it could not be read because the keys were locked again.
  if ((await isPeerAbsent(context, chat)) || (await isLocked(keys.hotKeys, own.id))) return
  await db.chats.update(chatId, { missedByPeerSince: undefined })
}

async function repeatSignals(context: ChatContext, chatId: string, since: number): Promise<void> {
  const { db, ports } = context
  const rows = await db.rawEvents
    .where('[chatId+timestamp]')
    .between([chatId, since], [chatId, Dexie.maxKey])
    .filter((row) => isWrittenHere(row) && SIGNALS.has(row.envelopeType))
    .toArray()
  const missed = new Map<string, { event: ProtocolEvent; ts: number }>()
  for (const { envelope, timestamp: ts } of rows) {
    const transport = parseTransport(envelope)
    const opened = transport && (await openOwn(context, transport))
    if (!opened?.content) continue
    const event = unsealed({ ...opened.metadata, ...opened.content })
    // Only the last change counts: a reaction that was taken back must not appear for a moment.
    missed.set([event.t, event.em, event.rids].join(' '), { event, ts })
  }
  for (const { event, ts } of missed.values()) {
    // The user may have stopped sharing receipts since.
    if (event.T === 'RR' && !isShared(ports, 'shareReadReceipts')) continue
    await applyOwnLogged(context, await buildOwnEnvelope(context, event, chatId, undefined, ts + 1))
  }
}

async function repeatPins(
  { collections, db }: ChatContext,
  chatId: string,
  since: number,
): Promise<void> {
  const records = await db.collectionRecords
    .where({ chatId })
    .filter(({ isOwn, name, ts }) => isOwn === true && name === 'pins' && ts >= since)
    .toArray()
  for (const { owner, name, key, body, ts } of records)
    await collections
      .write(chatId, { owner, name, key, body }, { setAt: ts + 1 })
      .catch((error: unknown) => {
        // It is refused if the message has been pinned or unpinned again since.
        if (!(error instanceof CollectionRefusedError)) throw error
      })
}
