import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'

/** Whether the user has sent the message, on this device or another one. `own` holds the DIDs of their identities. */
export const isFromUser = (
  own: ReadonlySet<string>,
  { senderAvatarId }: Pick<MessageView, 'senderAvatarId'>,
): boolean => !senderAvatarId.startsWith('did:') || own.has(senderAvatarId)

export const readOwnDids = async (
  db: Pick<ChatDatabase, 'localAvatars'>,
): Promise<ReadonlySet<string>> =>
  new Set(Array.from((await db.localAvatars()).values(), ({ did }) => did))

/**
 * Returns the ids of our own joins that have not been accepted. They are stored as soon as they are sent, but the
 * members may never accept them. Those that were accepted at first, or sent by another device of the user, name our
 * DID as their sender.
 */
export async function unacceptedJoins(
  db: Pick<ChatDatabase, 'localAvatars' | 'rawEvents'>,
  messages: readonly MessageView[],
): Promise<ReadonlySet<string>> {
  const own = await readOwnDids(db)
  const joins = messages.filter((row) => row.type === 'avatar_introduction' && isFromUser(own, row))
  const events = joins.length ? await db.rawEvents.bulkGet(joins.map(({ id }) => id)) : []
  return new Set(events.flatMap((event) => (event && !event.materialized ? event.id : [])))
}
