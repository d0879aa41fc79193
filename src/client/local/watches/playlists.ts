import { isNonEmptyString, isRecord } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import { watchTable } from '@/storage/db/watch-table'
import type { CollectionPlace, PlaylistEntry } from '../../contract/types'
import type { CollectionsSource, StoredValue } from '../deps'
import { parallelBuilds } from './builds'
import { compareTexts, namesIn } from './collections'
import { sourceOf, type View } from './start'

const PLAYLIST_PREFIX = 'x.pl.'

export const watchPlaylists: View<'playlists'> = ({ collections }, _, deliver) => {
  const source = sourceOf(collections, 'playlists')
  const chats = new OwnChats(source.db)
  const builds = parallelBuilds(
    'playlists',
    async () => ({ playlists: await playlistsViewOf(source, chats) }),
    deliver,
  )
  const readChats = (ids?: readonly string[]) =>
    chats.read(ids).then(
      (isNews) => isNews && (source.ready?.() ?? true) && builds.start(),
      (error: unknown) => console.error('[LocalClient] Вид playlists: чаты не прочитались:', error),
    )
  const stops = [
    watchTable('chats', readChats),
    watchTable('localUsers', () => readChats([])),
    source.onChanged(({ name = PLAYLIST_PREFIX } = {}) => {
      if (chats.areRead && name.startsWith(PLAYLIST_PREFIX)) builds.start()
    }),
    builds.stop,
  ]
  void readChats()
  return () => {
    for (const stop of stops) stop()
  }
}

/** The chats that the person is in. Every message changes a row here, and few change these facts. */
class OwnChats {
  areRead = false
  /** By chat id. */
  readonly titles = new Map<string, string>()
  /** The account's own storage. */
  storageChat: unknown
  #turn: Promise<unknown> = Promise.resolve()

  constructor(private readonly db: ChatDatabase) {}

  /** Reads these chats anew, or all. Answers whether anything here became another. */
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
    let isNews = !this.areRead || syncChatId !== this.storageChat
    this.storageChat = syncChatId
    for (const id of [...(ids ?? this.titles.keys()), ...found.keys()]) {
      const title = found.get(id)
      if (title === this.titles.get(id)) continue
      isNews = true
      if (title === undefined) this.titles.delete(id)
      else this.titles.set(id, title)
    }
    this.areRead = true
    return isNews
  }
}

async function playlistsViewOf(
  source: CollectionsSource,
  { titles, storageChat }: OwnChats,
): Promise<PlaylistEntry[]> {
  const entries = await Promise.all(
    Array.from(titles, async ([chat, chatTitle]) => {
      const personal = chat === storageChat && { personal: true as const }
      const places = await source.service.collectionsIn(chat)
      const playlists = places.filter(([, name]) => name.startsWith(PLAYLIST_PREFIX))
      return Promise.all(
        playlists.map(async ([owner, name]) => {
          const playlist = await playlistOf(source, { chat, owner, name })
          return playlist ? [{ ...playlist, chatTitle, ...personal }] : []
        }),
      )
    }),
  )
  return entries
    .flat(2)
    .sort(
      (a, b) =>
        compareTexts(a.chat, b.chat) ||
        compareTexts(a.owner.id, b.owner.id) ||
        compareTexts(a.name, b.name),
    )
}

async function playlistOf(
  { service, db }: CollectionsSource,
  place: CollectionPlace,
): Promise<Omit<PlaylistEntry, 'chatTitle'> | undefined> {
  const { chat, owner, name } = place
  const { exists, title = '', description } = await service.collection(chat, owner, name)
  if (!exists || !description) return undefined
  const [values, mayWrite, nameOf, updatedAt] = await Promise.all([
    service.values(chat, owner, name),
    service.mayWrite(chat, owner, name),
    namesIn(db, chat, [owner]),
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
  /** File id. */
  file: string
}

const trackOf = ({ key, pointer, state }: StoredValue): Track => ({
  key,
  order: isRecord(state) && isNonEmptyString(state.o) ? state.o : '',
  file: pointer?.i ?? key.replace(/^file:/, ''),
})

const compareTracks = (a: Track, b: Track): number =>
  compareTexts(a.order, b.order) || compareTexts(a.key, b.key)

/** When the collection last changed, in microseconds. */
async function collectionStamp(
  db: ChatDatabase,
  { chat, owner, name }: CollectionPlace,
): Promise<number> {
  const place = [chat, owner, name]
  const [records, declarations] = await Promise.all([
    db.collectionRecords.where('[chatId+owner+name]').equals(place).toArray(),
    db.collectionDeclarations.where('[chatId+owner+name]').equals(place).toArray(),
  ])
  const times = [
    ...records.map(({ ts }) => ts),
    ...declarations.map(({ declaration }) => isRecord(declaration) && declaration.sat),
  ]
  return times.reduce<number>((last, at) => Math.max(last, Number(at) || 0), 0)
}
