import type { RawEventRow } from '../../storage/schema'
import type { BacklogOptions, ChatContext } from '../context'
import { restoreKeyEpochs } from '../membership/epochs'
import { followMembership } from './messages'
import { takeLogged } from './logged'

/** Applies what waits in a chat's log, and says how many events there were. */
export async function materializeBacklog(
  context: ChatContext,
  chatId: string,
  { whenBusy }: BacklogOptions = {},
): Promise<number> {
  const { db, backlogSweeping, backlogRerun } = context
  await restoreKeyEpochs(context, chatId).catch(
    failure(`[ChatService] Размотка эпох не удалась для ${chatId}:`),
  )
  if (backlogSweeping.has(chatId)) {
    if (whenBusy === 'rerun') backlogRerun.add(chatId)
    return 0
  }
  backlogSweeping.add(chatId)
  try {
    const rows = await db.pendingRawEvents(chatId)
    if (!rows.length) return 0
    console.log(`[ChatService] Materializing backlog: ${rows.length} events for ${chatId}`)
    await context.handleSyncedEvents(chatId, rows)
    return rows.length
  } finally {
    backlogSweeping.delete(chatId)
    if (backlogRerun.delete(chatId)) sweepAgain(context, chatId)
  }
}

function sweepAgain({ seatWaits }: ChatContext, chatId: string): void {
  seatWaits.noteLogWaiting(chatId)
  seatWaits
    .wake(chatId)
    .catch(failure(`[ChatService] Пробуждение ждущих места не удалось для ${chatId}:`))
}

const sweptAtStart = new WeakSet<ChatContext>()

/** Once in the page's life. */
export async function sweepBacklogAtStart(context: ChatContext): Promise<void> {
  if (sweptAtStart.has(context)) return
  sweptAtStart.add(context)
  const chatIds = await context.db.chatsWithPendingEvents()
  for (const chatId of chatIds)
    await context
      .materializeBacklog(chatId)
      .catch(failure(`[ChatService] Добивка при старте не удалась для ${chatId}:`))
  if (chatIds.size) console.log(`[ChatService] Добивка при старте: ${chatIds.size} чатов`)
}

/** Applies logged events one after the other, without notices and ringing. */
export async function handleSyncedEvents(
  context: ChatContext,
  chatId: string,
  rows: readonly RawEventRow[],
): Promise<void> {
  const { quarantine, seatWaits, state } = context
  console.log(`[ChatService] Processing ${rows.length} synced events for ${chatId}`)
  for (const { id } of rows) if (quarantine.has(id)) await quarantine.handOverToLog(id)

  const inOrder = [...rows].sort((a, b) => rankOf(a) - rankOf(b) || a.timestamp - b.timestamp)
  const isMembership = ({ streamType }: RawEventRow) => streamType === 'membership'
  const members = await takeMembership(context, chatId, inOrder.filter(isMembership))
  const others = inOrder.filter((row) => !isMembership(row))
  const rest = await takeLogged(context, chatId, others)

  const waiting = [...members.waiting, ...rest.waiting]
  for (const { why } of waiting) if (why) console.warn(why)
  if (waiting.length) seatWaits.noteLogWaiting(chatId)
  if (waiting.length < rows.length && others.length) state.readCursors.queueRecount(chatId)
  if (members.hasNews) await followMembership(context, chatId)
}

/** Each event may be what another one waits for: its inviter, its key or the class of the chat. */
async function takeMembership(context: ChatContext, chatId: string, rows: readonly RawEventRow[]) {
  let taken = await takeLogged(context, chatId, rows)
  let { hasNews } = taken
  while (taken.hasNews && taken.waiting.length) {
    const again = taken.waiting.map(({ row }) => row)
    taken = await takeLogged(context, chatId, again)
    hasNews ||= taken.hasNews
  }
  return { ...taken, hasNews }
}

/** The genesis first, then what may complete it. Declarations of tables need no haste. */
const FIRST = ['G', 'CM']

function rankOf({ envelopeType }: RawEventRow): number {
  const rank = FIRST.indexOf(envelopeType)
  return rank < 0 ? FIRST.length + Number(envelopeType === 'SC') : rank
}

const failure =
  (words: string) =>
  (error: unknown): void =>
    console.error(words, error)
