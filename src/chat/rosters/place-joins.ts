import { Dexie } from 'dexie'
import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { compareByOrderKey, orderKeyOf } from '@/storage/messages/order'
import type { AccessChange } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { accessChangesOf } from '../membership/access-changes'
import {
  acceptedMembershipEvents,
  foldMembershipPeriods,
  memberNamedIn,
  MEMBERSHIP_VIEW_TYPES,
  membershipEventFromMessage,
  type MembershipPeriod,
} from './periods'

/**
 * Moves each join that a closed chat refused to the moment at which it took effect: when a member invited
 * the guest, or when the guest joined again after the chat had been opened. All devices derive that from
 * the same events, in whatever order they arrive. Call it whenever membership rows have been stored.
 * `stored` names those rows; without it, all are checked.
 */
export async function placeRefusedJoins(
  { db, state }: Pick<ChatContext, 'db' | 'state'>,
  chatId: string,
  stored?: readonly MessageView[],
): Promise<void> {
  if (!stored || (await hasNewerThan(db, chatId, stored))) await placeAll(db, chatId)
  state.membershipPeriods.invalidate(chatId)
}

/**
 * Whether the timeline has anything newer than the oldest of these rows. If not, no join can have moved: a
 * refused one is stored again after the event that has let its sender in.
 */
async function hasNewerThan(
  { messagesView }: ChatDatabase,
  chatId: string,
  rows: readonly MessageView[],
): Promise<boolean> {
  const oldest = Math.min(...rows.map(orderKeyOf))
  const newer = messagesView
    .where('[chatId+pos]')
    .between([chatId, oldest], [chatId, Dexie.maxKey], false, true)
  return (await newer.limit(1).count()) > 0
}

function placeAll(db: ChatDatabase, chatId: string): Promise<void> {
  return db.transaction('rw', db.chats, db.messagesView, async () => {
    const chat = await db.chats.get(chatId)
    const changes = accessChangesOf(chat)
    if (!changes.length && chat?.inviteMode === 'open') return
    const rows = await readMembershipRows(db, chatId)
    const places = placesOfRefusedJoins(rows, changes)
    for (const { id, orderKey } of rows)
      if (orderKey !== places.get(id))
        await db.messagesView.update(id, { orderKey: places.get(id) } as Partial<MessageView>)
  })
}

const readMembershipRows = ({ messagesView }: ChatDatabase, chatId: string) =>
  messagesView
    .where('[chatId+type]')
    .anyOf([...MEMBERSHIP_VIEW_TYPES, 'invite'].map((type) => [chatId, type]))
    .toArray()

/**
 * Returns the chat's membership periods as they will be once these messages are stored and the refused joins
 * among them are moved. If a stay seemed to begin with a refused join, the one that has really begun it would
 * count as its repetition.
 */
export async function periodsWith(
  db: ChatDatabase,
  chatId: string,
  added: readonly MessageView[],
): Promise<MembershipPeriod[]> {
  const stored = await readMembershipRows(db, chatId)
  const changes = accessChangesOf(await db.chats.get(chatId))
  const places = placesOfRefusedJoins([...stored, ...added], changes)
  const events = [
    ...(await acceptedMembershipEvents(db, stored)),
    ...added.flatMap((row) => membershipEventFromMessage(row) ?? []),
  ]
  return foldMembershipPeriods(
    events.map((event) => ({ ...event, ts: places.get(event.id) ?? event.ts })),
  )
}

/** Returns the order keys of the refused joins whose senders have been let in since, by message id. */
function placesOfRefusedJoins(
  rows: readonly MessageView[],
  changes: readonly AccessChange[],
): ReadonlyMap<string, number> {
  const { avatarDid, targetDid, inviteMode } =
    rows.find(({ type }) => type === 'genesis')?.technicalData ?? {}
  const isClosedAt = (ms: number) =>
    (changes.findLast(({ at }) => at <= ms)?.mode ?? inviteMode) === 'closed'

  const places = new Map<string, number>()
  /** Those who are in the chat, or for whom a member has reserved a seat. */
  const seated = new Set([avatarDid, targetDid])
  /** By DID, the ids of the joins that were refused until now. */
  const refused = new Map<string, string[]>()
  const sent = rows.map((row) => ({
    ...row,
    orderKey: orderKeyOf({ ...row, orderKey: undefined }),
  }))
  for (const row of sent.sort(compareByOrderKey)) {
    const { id, type, orderKey } = row
    const did = memberNamedIn(row)
    const earlier = refused.get(did) ?? []
    if (type === 'avatar_introduction' && !seated.has(did) && isClosedAt(orderKey / 1000)) {
      refused.set(did, [...earlier, id])
      continue
    }
    refused.delete(did)
    if (type === 'leave' || type === 'participant_removed') seated.delete(did)
    else {
      seated.add(did)
      for (const [at, join] of earlier.entries()) places.set(join, orderKey + 1 + at)
    }
  }
  return places
}
