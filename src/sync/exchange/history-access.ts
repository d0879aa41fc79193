import { requiresMemberGate } from '@/protocol/events/genesis'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { goneSince } from '@/storage/user/identities'
import type { SyncContext } from '../sync-context'
import { type ChunkRequest, type SyncFrame } from '../wire/frames'
import { isExcluded } from './answer-trust'
import { KEY_SEPARATOR, peerKey } from './guards'
import { toSyncEvent } from '../wire/wire-chunks'
import { send } from './responses'
import { turnDelay } from './turn-order'
import { turnKey } from './turns'

export type HistoryClaim =
  | 'serve'
  | 'person_blocked'
  | 'chat_class_unknown'
  | 'signature_unverified'
  | 'seat_unknown'
  | 'seat_without_key'
  | 'excluded'
  | 'exit_reason_unnamed'

export async function historyClaim(
  context: SyncContext,
  chatId: string,
  { S: did, signed }: SyncFrame,
): Promise<HistoryClaim> {
  const { storage, options } = context
  if (did && (await options.isPersonBlocked?.(did, chatId))) return 'person_blocked'
  const access = await storage.getChatAccessState(chatId)
  if (!access) return 'chat_class_unknown'
  const isGated = requiresMemberGate(access)
  // A public channel refuses nobody, and never will.
  const mayBeClosed = !isGated && access.cls !== 'open'
  const seat = await storage.getChatIntroduction(chatId, did)
  const exit = await ownExit(context, chatId, mayBeClosed)
  const isNewSince = exit && !(seat && seat.introducedAt <= exit.at)
  if (isNewSince && exit.isRemoval) return 'excluded'
  if (!isGated && !(mayBeClosed && exit)) return 'serve'

  if (!did || !signed?.sig) return 'signature_unverified'
  if (!seat) return 'seat_unknown'
  if (!seat.hotPublicKey) return 'seat_without_key'
  if (isNewSince && !isGated) return 'excluded'
  if (await isExcluded(context, chatId, did, seat))
    return seat.leftReason === 'removed' ? 'excluded' : 'exit_reason_unnamed'
  try {
    const { valid } = await envelopeSigner.verify(signed, seat.hotPublicKey)
    return valid ? 'serve' : 'signature_unverified'
  } catch (error) {
    console.warn('[SyncCoordinator] History gate signature check failed:', error)
    return 'signature_unverified'
  }
}

/**
 * Returns since when we have been out of the chat, if the members have removed us or not let us in, or we have left.
 * We do not learn whether it was closed since, and with our history a guest would see themselves among members who
 * have not let them in. Earlier members may need it: if two of them have replaced the chat's key at once, only we may
 * hold both keys.
 */
async function ownExit(
  context: SyncContext,
  chatId: string,
  mayBeClosed: boolean,
): Promise<{ at: Date; isRemoval: boolean } | undefined> {
  const { S: did } = await context.frameHeader(chatId)
  const seat = await context.storage.getChatIntroduction(chatId, did)
  // Without a seat, this reads the membership log, so do it only where it matters.
  const waitsSince = () =>
    mayBeClosed ? context.options.waitsToJoinSince?.(chatId, did) : undefined
  const at = seat ? goneSince(seat) : await waitsSince()
  return at && { at, isRemoval: seat?.leftReason === 'removed' }
}

/**
 * Whether a frame's sender may receive the chat's history. A refusal is recorded, but not sent to
 * them.
 */
export async function mayServeHistory(
  context: SyncContext,
  chatId: string,
  frame: SyncFrame,
): Promise<boolean> {
  const claim = await historyClaim(context, chatId, frame)
  if (claim === 'serve') return true
  context.gateRefusals.add(chatId)
  const who = frame.S || '<no sender>'
  console.warn(`[SyncCoordinator] No history of ${chatId} for ${who}: ${claim}`)
  if (frame.T === 'CRQ' && frame.signed?.sig) await identifySelf(context, chatId, frame, claim)
  return false
}

const UNKNOWN_TO_NEWCOMERS: ReadonlySet<HistoryClaim> = new Set([
  'chat_class_unknown',
  'seat_unknown',
  'seat_without_key',
])

/**
 * Sends the events that prove our own key to a requester whom we cannot verify. They may be unable
 * to verify us either, and then neither side would ever give the other the events that it lacks.
 *
 * The requester may also sign with a key that another device of theirs has replaced. So we send the
 * changes of their key as well, which contain only public keys and prove themselves. Any member could
 * do that, so those who have nothing else to send take turns.
 */
async function identifySelf(
  context: SyncContext,
  chatId: string,
  { S: did, mt }: ChunkRequest,
  claim: HistoryClaim,
): Promise<void> {
  const { storage, options, serveGuard, turns } = context
  const isKeyUnknown = claim === 'signature_unverified'
  if (!isKeyUnknown && !UNKNOWN_TO_NEWCOMERS.has(claim)) return
  // Until we have received the chat's history, our join event may never have left this device.
  const isNewcomer =
    claim === 'chat_class_unknown' ||
    (await storage.getLatestReceivedEventTimestamp(chatId)) === null
  const isLastOut = await hasLeftLast(context, chatId, did)
  if (!isKeyUnknown && !isNewcomer && !isLastOut) return

  const header = await context.frameHeader(chatId)
  const types = isNewcomer || isLastOut ? ['J', 'K', 'L'] : ['K']
  const own = (await options.eventsOf?.(chatId, header.S, types)) ?? []
  const isOther = isKeyUnknown && did !== header.S
  const theirs = (isOther && (await options.eventsOf?.(chatId, did, ['K']))) || []
  const rows = [...own, ...theirs.filter(({ materialized }) => materialized)]
  const print = rows.map(({ id }) => id).join()
  if (!print) return
  const delayMs = own.length ? 0 : await turnDelay(context, chatId, { seed: mt ?? did, asker: did })
  await turns.take(turnKey(chatId, mt), { delayMs }, async () => {
    if (serveGuard.holdFor([chatId, did, '', 'self'].join(KEY_SEPARATOR), print)) return
    const head = { T: 'CRS' as const, ...header, ...(mt && { rt: mt }) }
    await send(context, chatId, { ...head, chunks: [], events: rows.map(toSyncEvent) })
  })
}

/**
 * Whether we have left the chat so long ago that we take in no joins, and know of no other member who could tell the
 * requester that we are gone.
 */
async function hasLeftLast(
  { storage, options }: SyncContext,
  chatId: string,
  asker: string,
): Promise<boolean> {
  if ((await storage.getChatParticipation(chatId)) !== 'departed') return false
  const members = (await options.memberDids?.(chatId)) ?? []
  return members.every((did) => did === asker)
}

/**
 * Returns the name under which to limit what a frame's sender gets. Open chats also serve frames that nobody has
 * signed. These must not use up what the member whose DID they claim may have.
 */
export async function limitKeyOf(
  { storage }: SyncContext,
  chatId: string,
  { S: did, signed }: SyncFrame,
): Promise<string> {
  const hotKey = (await storage.getChatIntroduction(chatId, did))?.hotPublicKey
  const isProven = hotKey && signed?.sig && (await envelopeSigner.verify(signed, hotKey)).valid
  return isProven ? did : `unproven ${did}`
}

/** What anybody may get within an hour: this many events and named days, or so many times the whole chat. */
const FREE_EVENTS = 10_000
const FREE_COPIES = 10

/**
 * Returns how long (ms) a sender has to wait who has got too much lately. Nobody needs that, but one
 * small request can bring megabytes, which all members receive.
 */
export async function holdForTotal(
  { served, storage }: SyncContext,
  chatId: string,
  sender: string,
): Promise<number> {
  const member = peerKey(chatId, sender)
  const { events } = served.of(member)
  const isTooMuch =
    events > FREE_EVENTS && events > FREE_COPIES * (await storage.countEvents(chatId))
  return isTooMuch ? served.msLeft(member) : 0
}
