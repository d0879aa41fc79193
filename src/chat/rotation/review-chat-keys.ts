import { perOwner } from '@/base/per-owner'
import { SharedRuns } from '@/base/shared-runs'
import { isNonEmptyString } from '@/base/values'
import type { ChatKeyRecord } from '@/keys/epochs/chat-key-records'
import { relayTimeOf } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'
import type { RosterMember } from '../rosters/roster'
import { decodeLoggedEvents, type LoggedEvent } from '../receive/logged-events'
import { repeatRotation } from '../send/removal'
import { HELD_BY_REMOVED, recordKeyRotationDebt, removalDebtReason } from './debt'
import { offeredKeyTexts } from './epochs'
import { reviewGivenKeys } from './given-keys'
import { resendRotations } from './resend-rotations'
import { isRecipient, mayGiveEpoch } from './withheld-epochs'

/** How long after a rotation a guest may still join with the key that it replaced. */
const LATE_JOIN_MS = 600_000

const reviewsOf = perOwner(
  (context: ChatContext) => new SharedRuns((chatId) => review(context, chatId)),
)

/**
 * Repairs what a removal's key rotation alone leaves wrong: a key that outranks the new one and comes
 * from the removed member, or from somebody who did not know of the removal, and a guest whose join
 * the remover had not seen.
 */
export const reviewChatKeys = (context: ChatContext, chatId: string): Promise<void> =>
  reviewsOf(context).run(chatId)

async function review(context: ChatContext, chatId: string): Promise<void> {
  const { db, state } = context
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  const removed = roster.getFormer().filter(({ leftReason }) => leftReason === 'removed')
  if (!removed.length) return
  const rows = (await db.eventsOfTypes(chatId, ['CK'])).filter(({ materialized }) => materialized)
  const { events } = await decodeLoggedEvents(context, chatId, rows)
  const rotations = events.sort((a, b) => timeOf(a) - timeOf(b))
  const removedAt = new Map(removed.map(({ did, leftAt }) => [did, Number(leftAt)]))
  await expireKeysOfRemoved(context, chatId, rotations, removedAt)
  await reviewGivenKeys(context, chatId)
  await replaceKeyOfRemoved(context, chatId, rotations, removed)
  await serveOverlookedGuests(context, chatId, rotations)
}

/** Returns an event's time on the relays' clock, in milliseconds. */
const timeOf = ({ metadata, transport }: LoggedEvent): number =>
  relayTimeOf(metadata, transport.ts) / 1000

/**
 * Stops sending under keys that a removed member issued, once a later key has reached us. She
 * chose their versions and recipients, so the remover's key need not outrank them.
 */
async function expireKeysOfRemoved(
  context: ChatContext,
  chatId: string,
  rotations: readonly LoggedEvent[],
  removedAt: ReadonlyMap<string, number>,
): Promise<void> {
  const successor = rotations.findLast(
    ({ metadata, content }) => content && !removedAt.has(metadata.S),
  )
  if (!successor) return
  for (const { metadata, content } of rotations)
    if (Number(removedAt.get(metadata.S)) < timeOf(successor) && isNonEmptyString(content?.ke))
      await context.keys.chatKeys.expireKeys(
        chatId,
        await offeredKeyTexts(context, chatId, content.ke),
      )
}

/**
 * Makes the chat owe another key if a removed member was given the current one. That happens when two
 * members each remove somebody before they learn of the other's removal.
 */
async function replaceKeyOfRemoved(
  context: ChatContext,
  chatId: string,
  rotations: readonly LoggedEvent[],
  removed: readonly RosterMember[],
): Promise<void> {
  const { db, keys, membership } = context
  const version = Math.max(...rotations.map(({ metadata }) => Number(metadata.nv)))
  const issued = rotations.filter(({ metadata }) => metadata.nv === version)
  const holder = removed.find(({ did }) =>
    issued.some(({ metadata, transport }) => isRecipient(did, metadata, transport.id)),
  )
  if (!holder) return
  // Read in this order: the debt of a removal is cleared only once its key is the current one.
  const { keyRotationDebt, keyEpochAt } = (await db.chats.get(chatId)) ?? {}
  const current = await keys.chatKeys.getCurrentMetaKey(chatId)
  if (keyRotationDebt || !keyEpochAt || current?.version !== version) return

  const { did, removedBy = '' } = holder
  const removals = await membership.eventsOf(chatId, removedBy, ['R'])
  const isRemovedHere = removals.some(({ row, event }) => event.p === did && !row.syncedAt)
  const debt = {
    ...removalDebtReason(did),
    reason: HELD_BY_REMOVED,
    ...(!isRemovedHere && { receivedAt: Date.now() }),
  }
  await recordKeyRotationDebt(db, chatId, debt, keyEpochAt, removedBy)
  await context.settleKeyRotation(chatId)
}

/** Repeats our newest rotation for members whose join reached us only after we had made it. */
async function serveOverlookedGuests(
  context: ChatContext,
  chatId: string,
  rotations: readonly LoggedEvent[],
): Promise<void> {
  const { db } = context
  const ownDids = new Set([...(await db.localAvatars()).values()].map(({ did }) => did))
  const newest = rotations.findLast(({ metadata }) => ownDids.has(metadata.S))
  if (!newest) return
  const copies = rotations.filter(({ metadata }) => metadata.nv === newest.metadata.nv)
  /** The versions of the keys that the guests hold. */
  const heldVersions = new Set<number>()
  const seats = await db.getActiveIntroductions(chatId)
  const members = new Set(seats.map(({ avatarDid }) => avatarDid))
  for (const { avatarDid, hotPublicKey, introducedAt, inviterDid = '' } of seats) {
    // A former member can backdate an invite for a second identity of her own.
    if (!members.has(inviterDid)) continue
    if (!hotPublicKey || introducedAt.getTime() > timeOf(newest) + LATE_JOIN_MS) continue
    if (copies.some((copy) => isRecipient(avatarDid, copy.metadata, copy.transport.id))) continue
    const key = await keyOfLateJoin(context, avatarDid, newest)
    if (key && key.version < Number(newest.metadata.nv)) heldVersions.add(key.version)
  }
  if (!heldVersions.size) return
  // While a device of ours catches up, members whose removal has not arrived look like such guests.
  const epoch = await context.keys.chatKeys.currentEpochForAnswer(chatId)
  if (!epoch || !(await mayGiveEpoch(context, chatId, undefined, epoch))) return
  for (const version of heldVersions) await repeatRotation(context, newest, version)
  // The guests may know nobody yet, and then cannot tell that the rotation comes from a member.
  await resendRotations(context, chatId, 0)
}

/**
 * Returns the key that a member's first join is encrypted under, if that join arrived after the
 * rotation. Somebody who was known before then was left out on purpose.
 */
async function keyOfLateJoin(
  context: ChatContext,
  did: string,
  { row: { chatId, wallClockTime } }: LoggedEvent,
): Promise<ChatKeyRecord | null> {
  const { keys, membership } = context
  const joins = (await membership.eventsOf(chatId, did, ['J'])).map(({ row }) => row)
  if (!joins.every(({ syncedAt }) => syncedAt && syncedAt >= wallClockTime)) return null
  const { events } = await decodeLoggedEvents(context, chatId, joins.slice(-1))
  return events[0] ? keys.envelopes.epochThatOpens(chatId, events[0].transport.e) : null
}
