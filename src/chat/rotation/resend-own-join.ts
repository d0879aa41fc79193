import { perOwner } from '@/base/per-owner'
import { sleep } from '@/base/sleep'
import { parseTransport, relayTimeOf } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'

/** Anybody can send frames that we cannot open, so they must not make us send as often. */
const MIN_INTERVAL_MS = 5000

/** When our join was last sent again, or is about to be, by chat. */
const sendingAtOf = perOwner<ChatContext, Map<string, number>>(() => new Map())

/**
 * Sends our join again after a key rotation has left us out. The members who missed the join give us
 * the key once they see it, but their requests for it are encrypted under that very key.
 */
export async function resendOwnJoin(context: ChatContext, chatId: string): Promise<void> {
  const { db, membership, wsAdapter } = context
  const times = sendingAtOf(context)
  const [now, last = 0] = [Date.now(), times.get(chatId)]
  // What we know of our seat may change before the next time, so it is not left out.
  if (last > now) return
  const next = Math.max(now, last + MIN_INTERVAL_MS)
  times.set(chatId, next)
  if (next > now) await sleep(next - now)

  const own = await context.identities.participantOf(await db.chats.get(chatId))
  if (!own) return
  const { isActive = false, introducedAt } = (await anySeatOf(context, chatId, own.did)) ?? {}
  const joins = await membership.eventsOf(chatId, own.did, ['J'], { pending: !isActive })
  // A member sends the join that began this stay. Others send all that wait, of which any may count.
  const isOfStay = ({ row, event }: (typeof joins)[number]) =>
    relayTimeOf(event, row.timestamp) / 1000 >= Number(introducedAt)
  const sent = isActive ? [joins.findLast(isOfStay) ?? joins.at(-1)] : joins.reverse()
  for (const join of sent) {
    const transport = join && parseTransport(join.row.envelope)
    if (transport) wsAdapter.sendTransportEnvelopeNoAck(transport)
  }
}

// ── Returning after a removal ──

/** How long after coming back our join is repeated once in each run of the app. */
const REPEAT_DAYS_MS = 7 * 86_400_000

/** The chats in which a member has heard us, since the app was started or since we returned. */
const heardChatsOf = perOwner<ChatContext['db'], Set<string>>(() => new Set())

/** Lets our return be repeated once a member is there. */
export const noteOwnReturn = ({ db }: Pick<ChatContext, 'db'>, chatId: string): void =>
  void heardChatsOf(db).delete(chatId)

/**
 * Repeats a recent return after a removal if this sync frame's sender is the first member whom we hear.
 * The relay keeps nothing, and members take no history from somebody whom they have removed, so sync would
 * never bring it to them.
 */
export async function repeatOwnReturn(
  context: ChatContext,
  chatId: string,
  sender: string,
): Promise<void> {
  const heard = heardChatsOf(context.db)
  if (heard.has(chatId) || !(await context.permissions.getActiveIntroduction(chatId, sender)))
    return
  const own = await context.identities.participantOf(await context.db.chats.get(chatId))
  if (!own || sender === own.did || heard.has(chatId)) return
  heard.add(chatId)
  const seat = await anySeatOf(context, chatId, own.did)
  const isRecent = Date.now() - Number(seat?.introducedAt) < REPEAT_DAYS_MS
  if (!isRecent && seat?.isActive !== false) return
  if (await wasRemoved(context, chatId, own.did)) await resendOwnJoin(context, chatId)
}

/** Whether the chat's timeline tells of a removal of this person. */
async function wasRemoved({ db }: ChatContext, chatId: string, did: string): Promise<boolean> {
  const removals = db.messagesView.where('[chatId+type]').equals([chatId, 'participant_removed'])
  const own = removals.filter(({ technicalData }) => technicalData?.participantDid === did)
  return (await own.count()) > 0
}
