/*
 * Provides the live views of a chat's collections, of the records in one collection, and of the
 * blocked chats and people. Each watch checks its parameters, creates a view builder, and passes
 * it to a shared function together with a filter for change notices. A notice that passes the
 * filter starts a build, which reads the whole view again from the source. The two collection
 * views also look up people's names in the chat database, because the service returns only their
 * DIDs.
 */
import {
  BLOCKED,
  blockedByChat,
  blockedByPerson,
  type BlockValue,
  nameInBlock,
} from '@/chat/devices/blocks'
import { compareStrings, omitNullish } from '@/base/values'
import type { ChatDatabase } from '@/storage/database'
import type { StopWatch } from '../../contract/types'
import type { BlockedEntry, CollectionEntry, CollectionRecord } from '../../contract/types'
import type { CollectionChange, CollectionsSource } from '../deps'
import {
  type ViewBuilder,
  createParallelViewBuilder,
  createSerialViewBuilder,
} from './view-builder'
import { watchError, requireChat, requireSource, type ViewWatcher } from './view-watcher'

/** Builds once the source is ready, and again after every change that `concerns` accepts. */
function followCollections(
  source: Pick<CollectionsSource, 'onChanged' | 'ready'>,
  builds: ViewBuilder,
  concerns: (change: CollectionChange) => boolean,
): StopWatch {
  // A notice without a change becomes an empty object, whose missing fields match everything, so
  // it starts a build in all three views.
  const stop = source.onChanged((change = {}) => {
    if (concerns(change)) builds.start()
  })
  // A source without `ready` counts as ready. One that is not ready yet gets its first build from
  // a later notice.
  if (source.ready?.() ?? true) builds.start()
  return () => {
    // Unsubscribing first keeps a late notice from starting the builder again after it was
    // stopped.
    stop()
    builds.stop()
  }
}

/** A field omitted from a change notice matches any value. */
const mayBe = (changed: string | undefined, shown: string): boolean =>
  changed === undefined || changed === shown

export const watchCollections: ViewWatcher<'collections'> = ({ collections }, params, deliver) => {
  const source = requireSource(collections, 'collections')
  const chat = requireChat('collections', params)
  const builds = createSerialViewBuilder(
    'collections',
    async () => ({ chatId: chat, collections: await collectionsViewOf(source, chat) }),
    deliver,
  )
  // Owner and name are ignored, since any new or changed collection in the chat can alter the
  // list.
  return followCollections(source, builds, ({ chatId }) => mayBe(chatId, chat))
}

async function collectionsViewOf(
  { service, db }: CollectionsSource,
  chat: string,
): Promise<CollectionEntry[]> {
  const places = await service.collectionsIn(chat)
  const nameOf = await loadMemberNames(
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
      // An empty title or description is left out, while `exists` and `mayWrite` are included even
      // when false.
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
  // Sorting by owner and then name makes the order independent of the service: anna's pins come
  // before boris's x.pl.1.
  return entries.sort(
    (a, b) => compareStrings(a.owner.id, b.owner.id) || compareStrings(a.name, b.name),
  )
}

export const watchCollection: ViewWatcher<'collection'> = ({ collections }, params, deliver) => {
  const source = requireSource(collections, 'collection')
  const chat = requireChat('collection', params)
  const { owner, name } = params
  // Both checks run before anything is subscribed, so a bad request throws directly from the watch
  // call and leaves nothing to stop.
  if (!owner) throw watchError('collection', ' без владельца коллекции')
  if (!name) throw watchError('collection', ' без имени коллекции')
  const builds = createSerialViewBuilder(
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

/**
 * Reads the records with the names of their authors, who need not be the collection's owner, and
 * sorts them by key.
 */
async function recordsOf(
  { service, db }: CollectionsSource,
  chat: string,
  owner: string,
  name: string,
): Promise<CollectionRecord[]> {
  const values = await service.values(chat, owner, name)
  const nameOf = await loadMemberNames(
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
    .sort((a, b) => compareStrings(a.key, b.key))
}

export const watchBlocked: ViewWatcher<'blocked'> = ({ blocked }, _, deliver) => {
  const source = requireSource(
    blocked,
    'blocked',
    'без источника: список заблокированных читать нечем',
  )
  const builds = createParallelViewBuilder(
    'blocked',
    async () => ({ blocked: blockedViewOf(await source.values()) }),
    deliver,
  )
  // Compares the name alone, so a notice about the block list counts whatever chat or owner it
  // gives.
  return followCollections(source, builds, ({ name }) => mayBe(name, BLOCKED))
}

/**
 * Merges blocked chats and people into one list, newest first. Entries for people carry only their
 * DID, and a chat without a known name has no `name` field.
 */
const blockedViewOf = (values: readonly BlockValue[]): BlockedEntry[] =>
  [
    ...Array.from(blockedByChat(values), ([chat, ts]) => ({
      ts,
      chat,
      ...omitNullish({ name: nameInBlock(values, chat) }),
    })),
    ...Array.from(blockedByPerson(values), ([did, ts]) => ({ ts, did })),
  ].sort((a, b) => b.ts - a.ts)

/**
 * Loads these people's names in the chat. The returned lookup gives an empty string for an unknown
 * name.
 */
export async function loadMemberNames(
  db: ChatDatabase,
  chatId: string,
  dids: readonly string[],
): Promise<(did: string) => string> {
  // The set removes repeated DIDs, so 50 records by one author cost one lookup.
  const names = new Map(
    await Promise.all(
      Array.from(
        new Set(dids),
        async (did) => [did, await loadMemberName(db, chatId, did)] as const,
      ),
    ),
  )
  return (did) => names.get(did) ?? ''
}

async function loadMemberName(db: ChatDatabase, chatId: string, did: string): Promise<string> {
  const seats = db.chatIntroductions
  // Expects an avatar id in the second place; for other people's seats that can be the DID itself.
  const seatAt = (id: string) => seats.where('[chatId+avatarId]').equals([chatId, id]).first()
  // The user's own seat is keyed by the local avatar id, not by the DID.
  const ownSeat = async () => {
    // Finds an avatar only if the DID is one of the user's own; otherwise the result is undefined
    // and the next lookup is tried.
    const own = await db.avatars.where({ did }).first()
    return own && seatAt(own.id)
  }
  // Each lookup runs only if the one before it found nothing, so the order decides which seat's
  // name is used.
  const seat = (await seatAt(did)) ?? (await ownSeat()) ?? (await db.seatsOf(chatId, did))[0]
  return seat?.avatarName ?? ''
}
