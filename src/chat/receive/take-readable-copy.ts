import { isDeepEqual } from '@/base/is-deep-equal'
import { TrustLevel } from '@/protocol/codes'
import { parseTransport, readWrappedKeys, type SplitEvent } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { getChatEncryptionMode } from '../send/encryption-mode'
import { unsealed } from '../send/sign-again'
import { openSealed } from './decrypt'
import { isWrittenHere } from './event-log'

/**
 * Takes another copy of a logged event, which its author has encrypted for members whom the first copy left out.
 * If we are one of them, the event is applied again. Otherwise the copy must say the same as the first, and only
 * takes its place in the log, from which those members may get it later.
 */
export async function takeReadableCopy(
  context: ChatContext,
  copy: TransportEnvelope,
  stored?: RawEventRow,
): Promise<void> {
  const { db, seatWaits, verifier } = context
  const { id, c: chatId, ts } = copy
  if (!copy.p || (await getChatEncryptionMode(context, chatId)) !== 'enhanced') return
  stored ??= await db.rawEvents.get(id)
  const first = stored?.materialized && !isWrittenHere(stored) && parseTransport(stored.envelope)
  if (!first || !first.p || first.c !== chatId || first.ts !== ts || first.e === copy.e) return

  const [before, after] = await openSealed(context, chatId, [first, copy])
  if (!before || before.error !== undefined || before.senderBlocked) return
  if (!after || after.error !== undefined || !after.content) return
  const isSame = before.content
    ? isDeepEqual(textOf(before), textOf(after)) && keepsReaders(before, after)
    : before.metadata.S === after.metadata.S && before.metadata.T === after.metadata.T
  if (!isSame) return
  const verdict = await verifier.verify(after.metadata, copy, { wasEncrypted: true })
  if (verdict.level !== TrustLevel.VERIFIED) return

  const isReadable = Boolean(before.content)
  await db.rawEvents.update(id, {
    envelope: JSON.stringify(copy),
    ...(!isReadable && { materialized: false }),
  })
  // Not awaited, because the caller may hold the chat's lock.
  if (!isReadable) void seatWaits.applyLog(chatId)
}

/** Returns the event without what differs whenever it is encrypted. */
const textOf = ({ metadata, content }: SplitEvent) => ({
  ...unsealed({ ...metadata, ...content }),
  sl: undefined,
})

/** Whether all who can read the first copy can read the second. The relay may repeat the first one after the second. */
function keepsReaders(first: SplitEvent, second: SplitEvent): boolean {
  const readers = new Set(readWrappedKeys(second.metadata).map(({ d }) => d))
  return readWrappedKeys(first.metadata).every(({ d }) => readers.has(d))
}
