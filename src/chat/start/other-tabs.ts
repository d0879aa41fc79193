import { combineStops } from '@/base/combine-stops'
import { perOwner } from '@/base/per-owner'
import { SharedRuns } from '@/base/shared-runs'
import { onTabClosed } from '@/platform/tabs/closed-tabs'
import { tryTabLock } from '@/platform/tabs/tab-locks'
import type { SeatRow } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import { seatHolderIn } from '@/storage/user/identities'
import type { ChatContext } from '../chat-context'
import { handleMembershipChange } from '../membership/handle-membership-change'
import { sweepBacklog } from '../receive/backlog'
import { REMOVER_HEAD_START_MS } from '../rotation/debt'
import { resendPendingForPool } from '../send/blocked-chats'
import { withdrawMessage } from '../send/edits'
import { announcePendingProfiles } from '../send/seat/announce-pending-profile'
import { deleteUnfinishedBatches } from '../send/unfinished-batches'
import { unlockedTabs } from '../send/unlocked-tabs'
import { settleAllKeyRotations } from './connecting'

/**
 * Refreshes this tab's caches when another tab stores chats, seats or keys. Every tab receives each
 * envelope, but only the first to log it applies it. Also withdraws messages that another tab deletes before
 * this one could send them, and sends what is written in a tab whose keys are locked. When another tab closes, or
 * the user comes to this one, it also sends what was left unsent, and deletes the files of a batch that was not
 * finished. After a closed tab, it also applies what that one has only logged, makes the chat keys that are due, and
 * announces changed profiles. Returns an unsubscribe function.
 */
export function watchOtherTabs(context: ChatContext): () => void {
  const { db, keys } = context
  /** Ids of changed seats by chat, collected while waiting for the chat's lock. */
  const changed = new Map<string, string[]>()
  const note = async (seatIds: string[]) => {
    const seats = await db.chatIntroductions.bulkGet(seatIds)
    for (const [at, id] of seatIds.entries()) {
      const chatId = seats[at]?.chatId ?? chatOfDeletedSeat(context, id)
      if (!chatId) continue
      const others = changed.get(chatId)
      changed.set(chatId, [...(others ?? []), id])
      if (!others) takeSeats(context, chatId, changed).catch(warnReadFailed)
    }
  }
  return combineStops(
    watchTable('chats', (chatIds = []) => {
      for (const chatId of chatIds) subscribeIfAssembled(context, chatId).catch(warnReadFailed)
    }),
    watchTable('chatKeys', (keyIds) => keys.chatKeys.noteStored(keyIds)),
    watchTable('chatIntroductions', (seatIds) => {
      // The database is closed after a device reset.
      if (!db.isOpen()) return
      if (seatIds) note(seatIds).catch(warnReadFailed)
      else invalidateAll(context)
    }),
    watchTable('messagesView', (messageIds) => {
      withdrawDeleted(context, messageIds).catch(warnReadFailed)
    }),
    unlockedTabs(db).subscribe(() => {
      if (db.isOpen()) sendLeftMessages(context)
    }),
    onFocus(() => finishForClosedTabs(context)),
    onTabClosed(() => {
      finishForClosedTabs(context)
      // A third tab may be removing somebody right now, and must have made its key by then.
      const settle = () => settleForClosedTabs(context).catch(warnReadFailed)
      setTimeout(settle, REMOVER_HEAD_START_MS)
    }),
  )
}

function onFocus(listener: () => void): () => void {
  // Absent outside a browser.
  globalThis.addEventListener?.('focus', listener)
  return () => globalThis.removeEventListener?.('focus', listener)
}

function finishForClosedTabs(context: ChatContext): void {
  if (!context.db.isOpen()) return
  sendLeftMessages(context)
  deleteUnfinishedBatches(context).catch(warnReadFailed)
}

/**
 * Without this, this tab would lack until its next start what the closed one has logged but not applied, and a
 * member whom that one has removed could go on reading.
 */
async function settleForClosedTabs(context: ChatContext): Promise<void> {
  // Otherwise the start of the services does it.
  if (!context.servicesUp || !context.db.isOpen()) return
  const release = await tryTabLock(`kiv-closed-tabs:${context.db.name}`)
  // Another tab does it.
  if (!release) return
  try {
    await sweepBacklog(context)
    await context.state.readCursors.queueStaleCounts()
    await settleAllKeyRotations(context)
    await announcePendingProfiles(context)
  } finally {
    release()
  }
}

function sendLeftMessages(context: ChatContext): void {
  leftMessages(context).run('').catch(warnReadFailed)
}

/** Two runs at once would send the same messages twice. */
const leftMessages = perOwner(
  (context: ChatContext) =>
    new SharedRuns(async () => {
      await context.outbox.recover()
      for (const poolId of context.wsAdapter.getPoolRouter().getReadyPoolIds())
        await resendPendingForPool(context, poolId)
    }),
)

/** Keeps the others from reading, for a moment, what was deleted while this tab had no connection. */
async function withdrawDeleted(context: ChatContext, messageIds?: string[]): Promise<void> {
  const { db, state } = context
  const { localOps } = state
  const changed = messageIds ?? localOps.getPending().map(({ message }) => message.id)
  const queued = changed.filter((id) => localOps.getEnvelopeState(id) === 'queued')
  if (!queued.length || !db.isOpen()) return
  for (const stored of await db.messagesView.bulkGet(queued))
    if (stored?.isDeleted) await withdrawMessage(context, stored)
}

/** Subscribes to a chat that another tab joined, once it is assembled. */
async function subscribeIfAssembled({ db, wsAdapter }: ChatContext, chatId: string): Promise<void> {
  if (wsAdapter.isSubscribed(chatId) || !db.isOpen()) return
  const chat = await db.chats.get(chatId)
  if (chat?.encryptionMode && !chat.assemblyMissing && !chat.isArchived) wsAdapter.subscribe(chatId)
}

const warnReadFailed = (error: unknown): void =>
  console.warn('[ChatService] Новости другой вкладки не прочитаны:', error)

const seatsAmong = async ({ db }: ChatContext, ids: string[]): Promise<SeatRow[]> =>
  (await db.chatIntroductions.bulkGet(ids)).filter((seat) => seat !== undefined)

/** Returns the seat's chat if this tab still lists the member there. */
const chatOfDeletedSeat = (
  { state: { membershipCache } }: ChatContext,
  id: string,
): string | undefined =>
  membershipCache
    .keys()
    .find((chatId) => membershipCache.get(chatId)?.has(seatHolderIn(chatId, id) ?? ''))

/** Forgets the guests among these whose seats were taken back: they were never let in. */
async function forgetGuests(
  { db, permissions, state: { membershipCache } }: ChatContext,
  chatId: string,
  seatIds: readonly string[],
): Promise<void> {
  for (const did of new Set(seatIds.map((id) => seatHolderIn(chatId, id) ?? ''))) {
    if ((await db.seatsOf(chatId, did)).length) continue
    membershipCache.get(chatId)?.remove(did)
    permissions.invalidateParticipant(chatId, did)
  }
  membershipCache.touch(chatId)
}

async function takeSeats(
  context: ChatContext,
  chatId: string,
  changed: Map<string, string[]>,
): Promise<void> {
  const { locks, state, permissions, verifier } = context
  // Take the lock first: by then this tab's own changes are in the roster and do not count as new.
  const hasChanged = await locks.withLiveChatLock(chatId, async () => {
    const seatIds = changed.get(chatId) ?? []
    changed.delete(chatId)
    const seats = await seatsAmong(context, seatIds)
    if (seats.length < seatIds.length) await forgetGuests(context, chatId, seatIds)
    return state.membershipCache.mergeSeats(chatId, seats)
  })
  if (!hasChanged) return
  permissions.invalidateChat(chatId)
  verifier.invalidateChat(chatId)
  await handleMembershipChange(context, chatId)
}

/**
 * Invalidates all membership caches when the changed seats are unknown, as after a bulk change or a
 * suspended page.
 */
function invalidateAll({ db, state, permissions, verifier, opening }: ChatContext): void {
  permissions.clearCache()
  verifier.resolver.clear?.()
  state.membershipCache.markAllStale()
  for (const chatId of opening.openChatIds)
    state.membershipCache.ensureLoaded(chatId, db).catch(warnReadFailed)
}
