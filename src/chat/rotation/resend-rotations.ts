import { parseTransport, seatHolderOf } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { loggedChanges } from './logged-changes'

type ResendContext = Pick<ChatContext, 'db' | 'identities' | 'keys' | 'wsAdapter'>

/** Covers events that were written before the last one that a member received, and sent after it. */
export const MARGIN_MS = 86_400_000

/**
 * Sends all members' key rotations since a time (ms) again, and what proves the seats of those who
 * made them: the genesis, and the events that seated them and their inviters, up to the creator. A
 * guest who has met nobody yet needs all of that to accept the current key. After a removal, she has to
 * request it from a member, and we may be the only one online, so our own seat is proven, too.
 *
 * @param until leaves out events after this time (µs)
 * @param members the DIDs of others whose seats are to be proven
 */
export async function resendRotations(
  context: ResendContext,
  chatId: string,
  since: number,
  { until = Infinity, members = [] }: { until?: number; members?: readonly string[] } = {},
): Promise<void> {
  const { db, identities, wsAdapter } = context
  const logged = await loggedChanges(context, chatId, ['G', 'J', 'I', 'K', 'CK'])
  const applied = logged.filter(({ row }) => row.materialized)
  const rotators = applied.flatMap(({ event }) => (event.T === 'CK' ? event.S : []))
  const own = await identities.participantOf(await db.chats.get(chatId))
  const dids = [...members, ...rotators, ...(own ? [own.did] : [])]
  const proven = await withInviters(db, chatId, dids)
  const first = (since - MARGIN_MS) * 1000
  const needed = applied.filter(
    ({ row, event }) =>
      row.timestamp >= first &&
      row.timestamp <= until &&
      (event.T === 'G' || event.T === 'CK' || proven.has(String(seatHolderOf(event)))),
  )
  for (const { row } of needed.sort((a, b) => a.row.timestamp - b.row.timestamp)) {
    const transport = parseTransport(row.envelope)
    if (transport) wsAdapter.sendTransportEnvelopeNoAck(transport)
  }
}

/** Returns the members' DIDs, and those of the people through whose invites they came. */
async function withInviters(
  db: ChatContext['db'],
  chatId: string,
  dids: readonly string[],
): Promise<ReadonlySet<string>> {
  const found = new Set<string>()
  for (const did of dids)
    for (let next: string | undefined = did; next && !found.has(next);) {
      found.add(next)
      next = (await anySeatOf({ db }, chatId, next))?.inviterDid
    }
  return found
}
