import { envelopeSigner } from '@/protocol/crypto/signatures'
import type { RawEventRow, SeatRow } from '@/storage/schema'
import type { SyncContext } from '../sync-context'
import type { SyncFrame } from '../wire/frames'

// Anybody who once held a chat's key can send history responses. Each event is verified on its own,
// but one that fails is kept, because its key or its sender's seat may still arrive. So where the
// members are known, such events are kept only if a member has sent them, and never many of them.

/** The number of events that nobody can vouch for yet that are kept in each chat. */
export const MAX_UNVERIFIED_EVENTS = 500

/** "unproven": no member, or one whose join or hot key has not arrived yet. */
export type ResponderStanding = 'trusted' | 'unproven' | 'excluded'

/** Judges the sender of a history response. Nothing counts that an excluded one sends. */
export async function standingOfResponder(
  context: SyncContext,
  chatId: string,
  { S: did, signed }: SyncFrame,
): Promise<ResponderStanding> {
  const { storage } = context
  if (!(await storage.getChatAccessState(chatId))) return 'trusted'
  const seat = await storage.getChatIntroduction(chatId, did)
  if (seat && (await isExcluded(context, chatId, did, seat))) return 'excluded'
  if (await isNewcomer(context, chatId)) return 'trusted'
  if (!seat?.hotPublicKey || !signed?.sig) return 'unproven'
  const { valid } = await envelopeSigner.verify(signed, seat.hotPublicKey)
  return valid ? 'trusted' : 'unproven'
}

/**
 * Whether somebody is out of the chat who has not left by themselves. The user's own devices share what they have
 * even then.
 */
export const isExcluded = async (
  context: SyncContext,
  chatId: string,
  did: string,
  { isActive, leftReason }: Pick<SeatRow, 'isActive' | 'leftReason'>,
): Promise<boolean> =>
  !isActive && leftReason !== 'left' && did !== (await context.frameHeader(chatId)).S

/** Whether we have yet to receive the history up to our own join, and with it the members. */
async function isNewcomer(context: SyncContext, chatId: string): Promise<boolean> {
  const { S: did } = await context.frameHeader(chatId)
  const own = await context.storage.getChatIntroduction(chatId, did)
  if (!own) return true
  const received = await context.storage.getLatestReceivedEventTimestamp(chatId)
  return (received ?? 0) < own.introducedAt.getTime()
}

/**
 * Deletes those of the received events that could not be verified and have no claim to wait. Call it
 * once the events have been applied.
 */
export async function dropUnverified(
  { storage }: Pick<SyncContext, 'storage'>,
  chatId: string,
  received: readonly RawEventRow[],
  standing: ResponderStanding,
): Promise<void> {
  const { unverified } = storage
  if (standing === 'unproven') {
    // These may be asked for again: a member may have sent them just before we learned of her.
    const unwanted = received.filter((row) => !unverified.mayServe(row)).map(({ id }) => id)
    if (unwanted.length) await storage.deleteRawEvents(unwanted)
    unwanted.forEach(unverified.delete)
  }
  // In a public channel everything is signed by its author, so nothing needs to wait.
  const isPublic = (await storage.getChatAccessState(chatId))?.cls === 'open'
  const surplus = unverified.surplusOf(chatId, received, isPublic ? 0 : MAX_UNVERIFIED_EVENTS)
  if (!surplus.length) return
  console.warn(`[SyncCoordinator] ${surplus.length} unverifiable events of ${chatId} dropped`)
  await storage.deleteRawEvents(surplus)
  unverified.refuse(surplus, isPublic ? undefined : chatId)
}
