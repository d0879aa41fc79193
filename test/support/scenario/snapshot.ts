/*
 * Gathers into one object what a player's client shows and stores for a round's chat, and renders
 * such an object as short text. Most reads start in parallel; the others follow one after another.
 * On the way out, most rows get a player name in place of a DID, so that tests can compare players
 * by name. `log` and `keys` are passed on as they were read.
 */
import { storedEventOf } from '@/chat/membership/membership-storage'
import { foldMembershipPeriods, readMembershipEvents } from '@/chat/rosters/periods'
import { accountDataOf } from './account-data'
import type { Player } from './player'
import type { Round } from './round'

export type Snapshot = Awaited<ReturnType<typeof takeSnapshot>>

/** Reads what a player's client shows and stores of the round's chat. */
export async function takeSnapshot({ chat, players, founder }: Round, player: Player) {
  const { client } = player
  const { db, service } = client
  // A DID that belongs to no player of the round is kept as it is, so an unexpected sender stays
  // visible.
  const nameOf = (did: string) => players.find((each) => each.did === did)?.name ?? did
  const [messages, members, reactions, seats, log, keys, row] = await Promise.all([
    client.messages(chat),
    client.members(chat),
    db.getReactionsForChat(chat),
    db.chatIntroductions.where({ chatId: chat }).toArray(),
    db.rawEvents.where({ chatId: chat }).sortBy('timestamp'),
    service.keys.chatKeys.getChatKeyChain(chat),
    db.chats.get(chat),
  ])
  const leaves = await db.messagesView.where('[chatId+type]').equals([chat, 'leave']).toArray()
  const periods = await readMembershipEvents(chat, db).then(foldMembershipPeriods)
  const pins = await service.collections.values(chat, founder.did, 'pins')
  const rotations = []
  // The log is sorted by timestamp and read in turn, so the rotations keep that order. A rotation
  // is listed only if the player's own key chain has its version. Event timestamps are in
  // microseconds, hence the division: 1700000000000000 becomes 1700000000000 ms.
  for (const { id, envelope, timestamp } of log.filter(
    ({ envelopeType }) => envelopeType === 'CK',
  )) {
    const version = (await storedEventOf(chat, envelope, service.keys.chatKeys))?.nv
    if (keys.some((key) => key.version === version))
      rotations.push({ id, version, at: timestamp / 1000 })
  }
  return {
    player,
    accountData: await accountDataOf(player, chat),
    /** The key rotations whose keys the player holds. */
    rotations,
    messages: messages.map((message) => ({ ...message, from: nameOf(message.from) })),
    members: members.map(({ did, ...member }) => ({ ...member, who: nameOf(did) })),
    reactions: reactions.map(({ messageId, emoji, senderDid }) => ({
      messageId,
      emoji,
      from: nameOf(senderDid),
    })),
    seats: seats.map((seat) => ({ ...seat, who: nameOf(seat.avatarDid) })),
    /** Since when each member has been in the chat. */
    stays: periods.flatMap(({ did, from, to }) => (to ? [] : { who: nameOf(did), from })),
    leaves: leaves.map(({ id, senderAvatarId }) => ({ id, who: nameOf(senderAvatarId) })),
    pins: new Map(pins.map(({ key, state }) => [key, state.t])),
    fileIds: await db.fileMetadata.where({ chatId: chat }).primaryKeys(),
    recordIds: await db.collectionRecords.where({ chatId: chat }).primaryKeys(),
    log,
    keys,
    owesKey: Boolean(row?.keyRotationDebt),
  }
}

/** Describes a snapshot in a few lines. A "?" marks an event that is logged but not applied, or a message that is not sent. */
export function describeSnapshot({
  player,
  log,
  seats,
  keys,
  messages,
  owesKey,
}: Snapshot): string {
  // An unapplied event of type "M" with the id "m00001" becomes "M:m00?".
  const events = log.map(
    ({ id, envelopeType, materialized }) =>
      `${envelopeType}:${id.slice(0, 3)}${materialized ? '' : '?'}`,
  )
  // A seat without a `leftReason` counts as "in". Of the key, four characters are shown, ending
  // four before its end: "abcdefghijkl" gives "efgh".
  const seated = seats.map(
    ({ who, leftReason = 'in', hotPublicKey }) =>
      `${who}:${leftReason}:${hotPublicKey.slice(-8, -4)}`,
  )
  // Seats are sorted as text, so the order of the database rows doesn't matter, while log and
  // messages keep theirs.
  return [
    `${player.device}: ${keys.length} keys${owesKey ? ', one owed' : ''}; ${seated.sort().join(' ')}`,
    `  log: ${events.join(' ')}`,
    `  shows: ${messages.map(({ id, text, status }) => `${id.slice(0, 3)}=${text}${status ? '?' : ''}`).join(', ')}`,
  ].join('\n')
}
