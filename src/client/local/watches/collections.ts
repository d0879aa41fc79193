import { BLOCKED, blockedByChat, blockedByPerson, type BlockValue } from '@/chat/devices/blocks'
import type { ChatDatabase } from '@/storage/database'
import type { StopWatch } from '../../contract/types'
import type { BlockedEntry, CollectionEntry, CollectionRecord } from '../../contract/types'
import type { CollectionChange, CollectionsSource } from '../deps'
import { type Builds, parallelBuilds, serialBuilds } from './builds'
import { refusedWatch, requireChat, sourceOf, type View } from './start'

/** Builds as soon as there are collections, and after each change that may concern the view. */
export function followCollections(
  source: Pick<CollectionsSource, 'onChanged' | 'ready'>,
  builds: Builds,
  concerns: (change: CollectionChange) => boolean,
): StopWatch {
  const stop = source.onChanged((change = {}) => {
    if (concerns(change)) builds.start()
  })
  if (source.ready?.() ?? true) builds.start()
  return () => {
    stop()
    builds.stop()
  }
}

/** A change may leave out what it is about. */
const mayBe = (changed: string | undefined, shown: string): boolean =>
  changed === undefined || changed === shown

export const watchCollections: View<'collections'> = ({ collections }, params, deliver) => {
  const source = sourceOf(collections, 'collections')
  const chat = requireChat('collections', params)
  const builds = serialBuilds(
    'collections',
    async () => ({ chatId: chat, collections: await collectionsViewOf(source, chat) }),
    deliver,
  )
  return followCollections(source, builds, ({ chatId }) => mayBe(chatId, chat))
}

async function collectionsViewOf(
  { service, db }: CollectionsSource,
  chat: string,
): Promise<CollectionEntry[]> {
  const places = await service.collectionsIn(chat)
  const nameOf = await namesIn(
    db,
    chat,
    places.map(([owner]) => owner),
  )
  const entries = await Promise.all(
    places.map(async ([owner, name]): Promise<CollectionEntry> => {
      const [{ exists, title, description }, mayWrite] = await Promise.all([
        service.collection(chat, owner, name),
        service.mayWrite(chat, owner, name),
      ])
      return {
        owner: { id: owner, name: nameOf(owner) },
        name,
        exists,
        mayWrite,
        ...(title && { title }),
        ...(description && { description }),
      }
    }),
  )
  return entries.sort(
    (a, b) => compareTexts(a.owner.id, b.owner.id) || compareTexts(a.name, b.name),
  )
}

export const watchCollection: View<'collection'> = ({ collections }, params, deliver) => {
  const source = sourceOf(collections, 'collection')
  const chat = requireChat('collection', params)
  const { owner, name } = params
  if (!owner) throw refusedWatch('collection', ' без владельца коллекции')
  if (!name) throw refusedWatch('collection', ' без имени коллекции')
  const builds = serialBuilds(
    'collection',
    async () => {
      const values = await recordsOf(source, chat, owner, name)
      return { chatId: chat, owner, name, values }
    },
    deliver,
  )
  return followCollections(
    source,
    builds,
    (change) =>
      mayBe(change.chatId, chat) && mayBe(change.owner, owner) && mayBe(change.name, name),
  )
}

async function recordsOf(
  { service, db }: CollectionsSource,
  chat: string,
  owner: string,
  name: string,
): Promise<CollectionRecord[]> {
  const values = await service.values(chat, owner, name)
  const nameOf = await namesIn(
    db,
    chat,
    values.map(({ author }) => author),
  )
  return values
    .map(({ key, pointer, state, ts, author }) => ({
      key,
      pointer,
      state,
      ts,
      author: { id: author, name: nameOf(author) },
    }))
    .sort((a, b) => compareTexts(a.key, b.key))
}

export const watchBlocked: View<'blocked'> = ({ blocked }, _, deliver) => {
  const source = sourceOf(blocked, 'blocked', 'без источника: список заблокированных читать нечем')
  const builds = parallelBuilds(
    'blocked',
    async () => ({ blocked: blockedViewOf(await source.values()) }),
    deliver,
  )
  return followCollections(source, builds, ({ name }) => mayBe(name, BLOCKED))
}

const blockedViewOf = (values: readonly BlockValue[]): BlockedEntry[] =>
  [
    ...Array.from(blockedByChat(values), ([chat, ts]) => ({ ts, chat })),
    ...Array.from(blockedByPerson(values), ([did, ts]) => ({ ts, did })),
  ].sort((a, b) => b.ts - a.ts)

/** By code units: the same order on every device. */
export const compareTexts = (a: string, b: string): number => (a < b ? -1 : Number(a > b))

/** What these people are called in the chat; an empty text when that is not known. */
export async function namesIn(
  db: ChatDatabase,
  chatId: string,
  dids: readonly string[],
): Promise<(did: string) => string> {
  const names = new Map(
    await Promise.all(
      Array.from(new Set(dids), async (did) => [did, await nameIn(db, chatId, did)] as const),
    ),
  )
  return (did) => names.get(did) ?? ''
}

async function nameIn(db: ChatDatabase, chatId: string, did: string): Promise<string> {
  const seats = db.chatIntroductions
  const seatAt = (id: string) => seats.where('[chatId+avatarId]').equals([chatId, id]).first()
  // The own seat bears the id that the identity has on this device.
  const ownSeat = async () => {
    const own = await db.avatars.where({ did }).first()
    return own && seatAt(own.id)
  }
  // Last, since it goes through all chats that the person is in.
  const anySeat = () =>
    seats
      .where({ avatarDid: did })
      .filter((seat) => seat.chatId === chatId)
      .first()
  const seat = (await seatAt(did)) ?? (await ownSeat()) ?? (await anySeat())
  return seat?.avatarName ?? ''
}
