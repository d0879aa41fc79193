import { combineStops } from '@/base/combine-stops'
import { isRecord } from '@/protocol/encoding'
import { compareStrings, isNonEmptyString } from '@/base/values'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import { watchTable } from '@/storage/db/watch-table'
import type { CollectionRef, PlaylistEntry } from '../../contract/types'
import type { CollectionsSource, StoredCollectionValue } from '../deps'
import { createParallelViewBuilder } from './view-builder'
import { loadMemberNames } from './collections'
import { requireSource, type ViewWatcher } from './view-watcher'

const PLAYLIST_PREFIX = 'x.pl.'

export const watchPlaylists: ViewWatcher<'playlists'> = ({ collections }, _, deliver) => {
  const source = requireSource(collections, 'playlists')
  const chats = new ChatTitleTracker(source.db)
  const builds = createParallelViewBuilder(
    'playlists',
    async () => ({ playlists: await playlistsViewOf(source, chats) }),
    deliver,
  )
  const readChats = (ids?: readonly string[]) =>
    chats.read(ids).then(
      (hasChanged) => hasChanged && (source.ready?.() ?? true) && builds.start(),
      (error: unknown) => console.error('[LocalClient] Вид playlists: чаты не прочитались:', error),
    )
  const stop = combineStops(
    watchTable('chats', readChats),
    watchTable('localUsers', () => readChats([])),
    source.onChanged(({ name = PLAYLIST_PREFIX } = {}) => {
      if (chats.areRead && name.startsWith(PLAYLIST_PREFIX)) builds.start()
    }),
    builds.stop,
  )
  void readChats()
  return stop
}

/**
 * Tracks the titles of the user's chats. Every message changes a chat row, so this filters out the
 * changes that do not affect playlists.
 */
class ChatTitleTracker {
  areRead = false
  /** Chat titles by chat id. */
  readonly titles = new Map<string, string>()
  /** Id of the account's storage chat. */
  storageChat: unknown
  #turn: Promise<unknown> = Promise.resolve()

  constructor(private readonly db: ChatDatabase) {}

  /**
   * Re-reads the given chats (all if omitted) and returns whether anything tracked here changed.
   */
  read(ids?: readonly string[]): Promise<boolean> {
    const turn = this.#turn.then(() => this.#read(ids))
    this.#turn = turn.catch(() => {})
    return turn
  }

  async #read(ids?: readonly string[]): Promise<boolean> {
    const { chats, localUsers } = this.db
    const [rows, user] = await Promise.all([
      ids && this.areRead ? chats.bulkGet([...ids]) : chats.toArray(),
      localUsers.toCollection().first(),
    ])
    const { syncChatId } = { syncChatId: undefined, ...user }
    const found = new Map(
      rows.flatMap((row) => (row && !chatIsLeft(row) ? [[row.id, row.name || row.id]] : [])),
    )
    let hasChanged = !this.areRead || syncChatId !== this.storageChat
    this.storageChat = syncChatId
    for (const id of [...(ids ?? this.titles.keys()), ...found.keys()]) {
      const title = found.get(id)
      if (title === this.titles.get(id)) continue
      hasChanged = true
      if (title === undefined) this.titles.delete(id)
      else this.titles.set(id, title)
    }
    this.areRead = true
    return hasChanged
  }
}

async function playlistsViewOf(
  source: CollectionsSource,
  { titles, storageChat }: ChatTitleTracker,
): Promise<PlaylistEntry[]> {
  const places = await source.service.allCollections()
  const playlists = places.filter(
    ([chat, , name]) => titles.has(chat) && name.startsWith(PLAYLIST_PREFIX),
  )
  const entries = await Promise.all(
    playlists.map(async ([chat, owner, name]) => {
      const playlist = await playlistOf(source, { chat, owner, name })
      const chatTitle = titles.get(chat)
      if (!playlist || chatTitle === undefined) return []
      return [{ ...playlist, chatTitle, ...(chat === storageChat && { personal: true as const }) }]
    }),
  )
  return entries
    .flat()
    .sort(
      (a, b) =>
        compareStrings(a.chat, b.chat) ||
        compareStrings(a.owner.id, b.owner.id) ||
        compareStrings(a.name, b.name),
    )
}

async function playlistOf(
  { service, db }: CollectionsSource,
  place: CollectionRef,
): Promise<Omit<PlaylistEntry, 'chatTitle'> | undefined> {
  const { chat, owner, name } = place
  const { exists, title = '', description } = await service.collection(chat, owner, name)
  if (!exists || !description) return undefined
  const [values, mayWrite, nameOf, updatedAt] = await Promise.all([
    service.values(chat, owner, name),
    service.mayWrite(chat, owner, name),
    loadMemberNames(db, chat, [owner]),
    collectionStamp(db, place),
  ])
  const [first] = values.map(trackOf).sort(compareTracks)
  const cover = first && (await db.fileMetadata.get(first.file))?.coverFileId
  return {
    chat,
    owner: { id: owner, name: nameOf(owner) },
    name,
    title,
    tracks: values.length,
    updatedAt,
    mayWrite,
    ...(first && { firstTrack: first.file }),
    ...(isNonEmptyString(cover) && { cover }),
  }
}

interface Track {
  key: string
  order: string
  /** The track's file id. */
  file: string
}

const trackOf = ({ key, pointer, state }: StoredCollectionValue): Track => ({
  key,
  order: isRecord(state) && isNonEmptyString(state.o) ? state.o : '',
  file: pointer?.i ?? key.replace(/^file:/, ''),
})

const compareTracks = (a: Track, b: Track): number =>
  compareStrings(a.order, b.order) || compareStrings(a.key, b.key)

/** Returns the time of the collection's last change, in microseconds. */
async function collectionStamp(
  db: ChatDatabase,
  { chat, owner, name }: CollectionRef,
): Promise<number> {
  const place = [chat, owner, name]
  const [records, declarations] = await Promise.all([
    db.collectionRecords.where('[chatId+owner+name]').equals(place).toArray(),
    db.collectionDeclarations.where('[chatId+owner+name]').equals(place).toArray(),
  ])
  const times = [
    ...records.map(({ ts }) => ts),
    ...declarations.map(({ declaration }) => declaration.sat),
  ]
  return times.reduce<number>((last, at) => Math.max(last, Number(at) || 0), 0)
}
