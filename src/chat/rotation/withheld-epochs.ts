import { type EpochAnswer, parseKeyExport, readExportedKey } from '@/keys/epochs/chat-key-records'
import { computeBlindKid } from '@/protocol/crypto/boxes'
import { readWrappedKeys, relayTimeOf } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import type { SeatRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { findAnnouncers } from './given-keys'
import { type LoggedChange, loggedChanges } from './logged-changes'

type GivingContext = Pick<ChatContext, 'db' | 'keys' | 'permissions' | 'verifier'>

/**
 * Whether a member may be given an epoch's keys. After a removal, the removed person's page can ask
 * for the new key before the removal has reached us, while she still has her seat here. So the keys
 * since a removal go only to those whom its rotation names, until we have applied that removal. Without
 * a `did`, tells whether all who have a seat here may be given them.
 */
export async function mayGiveEpoch(
  context: GivingContext,
  chatId: string,
  did: string | undefined,
  { meta, content }: EpochAnswer,
): Promise<boolean> {
  const version = Math.max(readExportedKey(meta).version, readExportedKey(content).version)
  const changes = await loggedChanges(context, chatId, ['CK', 'R'])
  const rotations = changes.filter(({ event }) => event.T === 'CK')

  const announcers = await findAnnouncers(context, chatId, rotations)
  const ids = [meta, content].map((text) => String(parseKeyExport(text).id))
  if (ids.some((id) => announcers.get(id)?.length === 0)) return false

  for (const change of changes)
    if (change.event.T === 'R' && (!did || change.event.p === did))
      if (await isStillToApply(context, chatId, change)) return false

  const applied = changes.filter(({ row }) => row.materialized)
  for (const rotation of rotations) {
    if (!isAfterRemoval(rotation) || versionOf(rotation) > version) continue
    const isExplained = applied.some((change) =>
      change.event.T === 'R'
        ? isCauseOf(change, rotation, rotations)
        : did && isCopy(change, rotation) && isRecipient(did, change.event, change.row.id),
    )
    if (!isExplained && (await mayHaveRemoved(context, chatId, rotation, did))) return false
  }
  return true
}

/**
 * Whether a removal that the rotator made before this rotation could be applied if it arrived now. If not, the
 * rotation keeps nobody out. Anybody can claim that theirs follows a removal, and two devices of a member that remove
 * somebody at the same moment send both removals first, and then both rotations.
 */
async function mayHaveRemoved(
  { db, permissions }: GivingContext,
  chatId: string,
  rotation: LoggedChange,
  did: string | undefined,
): Promise<boolean> {
  const seats = did ? await db.seatsOf(chatId, did) : await db.getActiveIntroductions(chatId)
  const active = seats.filter(({ isActive }) => isActive)
  // A removal that was made before the rotation does not end a seat that was taken after it. Nor was somebody removed for
  // whom the rotation encrypts the new key.
  const isKept = ({ avatarDid, introducedAt }: SeatRow) =>
    introducedAt.getTime() * 1000 > timeOf(rotation) ||
    isRecipient(avatarDid, rotation.event, rotation.row.id)
  if (active.length && active.every(isKept)) return false

  const rotator = rotation.event.S
  const seat = await anySeatOf({ db }, chatId, rotator)
  // Somebody who has left since may have removed others before.
  if (!seat?.isActive) return seat?.leftReason !== 'removed'
  return !did || (await permissions.canRemove(chatId, rotator, did)).allowed
}

/**
 * Whether the removed member still has the seat that the removal ends. A removal that arrives before the
 * join is refused at first, and applied again only after everything that arrived with the join.
 */
async function isStillToApply(
  { db, permissions }: GivingContext,
  chatId: string,
  removal: LoggedChange,
): Promise<boolean> {
  const { p, S: remover } = removal.event
  const did = String(p)
  const seat = (await db.seatsOf(chatId, did)).find(({ isActive }) => isActive)
  if (!seat || timeOf(removal) <= seat.introducedAt.getTime() * 1000) return false
  // Anybody can send a removal, but it may never be applied.
  return (await permissions.canRemove(chatId, remover, did)).allowed
}

/** Whether a rotation event wraps its keys for this member. */
export function isRecipient(did: string, rotation: ProtocolEvent, eventId: string): boolean {
  const blindId = computeBlindKid(did, eventId)
  return readWrappedKeys(rotation).some(({ d }) => d === blindId)
}

const versionOf = ({ event }: LoggedChange): number => Number(event.nv)

const isAfterRemoval = ({ event }: LoggedChange): boolean => event.rs === 'removal'

/** Whether both events announce the same epoch. A rotation is repeated for late guests. */
const isCopy = (one: LoggedChange, other: LoggedChange): boolean =>
  one.event.S === other.event.S && versionOf(one) === versionOf(other)

/** Whether the rotator made this removal since their previous rotation for a removal. */
function isCauseOf(
  removal: LoggedChange,
  rotation: LoggedChange,
  rotations: readonly LoggedChange[],
): boolean {
  const { S: rotator } = rotation.event
  const isBetween = (other: LoggedChange) =>
    other.event.S === rotator &&
    isAfterRemoval(other) &&
    timeOf(other) >= timeOf(removal) &&
    timeOf(other) < timeOf(rotation)
  return (
    removal.event.S === rotator && timeOf(removal) <= timeOf(rotation) && !rotations.some(isBetween)
  )
}

/** Returns an event's time on the relays' clock, in microseconds. */
const timeOf = ({ row, event }: LoggedChange): number => relayTimeOf(event, row.timestamp)
