import { combineStops } from '@/base/combine-stops'
import { isRecord } from '@/protocol/encoding'
import { compareStrings, isNonEmptyString } from '@/base/values'
import { isTooFarAhead } from '@/collections/rules/records'
import { nowMicroseconds } from '@/protocol/time'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import { watchTable } from '@/storage/db/watch-table'
import type { CollectionRef, PlaylistEntry } from '../../contract/types'
import type { CollectionChange, CollectionsSource, StoredCollectionValue } from '../deps'
import { createBatchedViewBuilder } from './view-builder'
import { loadMemberNames } from './collections'
import { ChangedRowTracker } from './database-changes'
import { requireSource, type ViewWatcher } from './view-watcher'

const PLAYLIST_PREFIX = 'x.pl.'
/** Any member can create thousands of playlists at once, and each changes the view. */
const PLAYLISTS_GAP_MS = 300

export const watchPlaylists: ViewWatcher<'playlists'> = ({ collections }, _, deliver) => {
  const source = requireSource(collections, 'playlists')
  const chats = new ChatTitleTracker(source.db)
  const reader = new PlaylistReader(source)
  let isOutdated = true
  const builds = createBatchedViewBuilder(
    'playlists',
    PLAYLISTS_GAP_MS,
    async () => {
      if (await chats.update()) isOutdated = true
      if (!isOutdated || source.ready?.() === false) return undefined
      isOutdated = false
      try {
        return { playlists: await playlistsViewOf(source, reader, chats) }
      } catch (error) {
        isOutdated = true
        throw error
      }
    },
    deliver,
  )
  return combineStops(
    watchTable('chats', (ids) => {
      chats.note(ids)
      builds.start()
    }),
    watchTable('localUsers', builds.start),
    source.onChanged((change = {}) => {
      if (change.name && !change.name.startsWith(PLAYLIST_PREFIX)) return
      reader.forget(change)
      isOutdated = true
      builds.start()
    }),
    builds.stop,
  )
}

/**
 * Tracks the titles of the user's chats. Every message changes a chat row, so this filters out the
 * changes that do not affect playlists.
 */
class ChatTitleTracker {
  /** Chat titles by chat id. */
  readonly titles = new Map<string, string>()
  /** Id of the account's storage chat. */
  storageChat: unknown
  readonly #changed = new ChangedRowTracker()

  constructor(private readonly db: ChatDatabase) {}

  /** Records changed chats. Without `ids`, all count as changed. */
  note = (ids?: readonly string[]): void => this.#changed.note(ids)

  /** Reads the changed chats again, and returns whether anything tracked here is different now. */
  async update(): Promise<boolean> {
    const ids = this.#changed.take()
    try {
      return await this.#read(ids)
    } catch (error) {
      this.#changed.note()
      throw error
    }
  }

  async #read(ids?: readonly string[]): Promise<boolean> {
    const { chats, localUsers } = this.db
    const [rows, user] = await Promise.all([
      ids ? chats.bulkGet([...ids]) : chats.toArray(),
      localUsers.toCollection().first(),
    ])
    const { syncChatId } = { syncChatId: undefined, ...user }
    const found = new Map(
      rows.flatMap((row) => (row && !chatIsLeft(row) ? [[row.id, row.name || row.id]] : [])),
    )
    let hasChanged = syncChatId !== this.storageChat
    this.storageChat = syncChatId
    for (const id of [...(ids ?? this.titles.keys()), ...found.keys()]) {
      const title = found.get(id)
      if (title === this.titles.get(id)) continue
      hasChanged = true
      if (title === undefined) this.titles.delete(id)
      else this.titles.set(id, title)
    }
    return hasChanged
  }
}

type PlaylistPlace = readonly [chat: string, owner: string, name: string]

/** What a build takes over from an earlier one for a playlist that has not changed. */
type StoredPlaylist = Omit<PlaylistEntry, 'owner' | 'chatTitle' | 'cover'> & { owner: string }

/** Reads playlists, each once until it changes. */
class PlaylistReader {
  readonly #known = new Map<string, Promise<StoredPlaylist | undefined>>()

  constructor(private readonly source: CollectionsSource) {}

  /** An omitted field stands for any value. */
  forget({ chatId, owner, name }: CollectionChange): void {
    if (chatId && owner && name) this.#known.delete([chatId, owner, name].join('\0'))
    else this.#known.clear()
  }

  read([chat, owner, name]: PlaylistPlace): Promise<StoredPlaylist | undefined> {
    const key = [chat, owner, name].join('\0')
    const reading = this.#known.get(key) ?? readPlaylist(this.source, { chat, owner, name })
    this.#known.set(key, reading)
    reading.catch(() => this.#known.delete(key))
    return reading
  }
}

async function playlistsViewOf(
  { service, db }: CollectionsSource,
  reader: PlaylistReader,
  { titles, storageChat }: ChatTitleTracker,
): Promise<PlaylistEntry[]> {
  const places = (await service.allCollections()).filter(
    ([chat, , name]) => titles.has(chat) && name.startsWith(PLAYLIST_PREFIX),
  )
  const found = await Promise.all(places.map((place) => reader.read(place)))
  const playlists = found.filter((playlist) => playlist !== undefined)
  const firstTracks = await db.fileMetadata.bulkGet(
    playlists.map(({ firstTrack }) => firstTrack ?? ''),
  )
  const chats = new Map(
    await Promise.all(
      Array.from(new Set(playlists.map(({ chat }) => chat)), async (chat) => {
        const owners = playlists.flatMap((each) => (each.chat === chat ? each.owner : []))
        return [chat, await loadMemberNames(db, chat, owners)] as const
      }),
    ),
  )
  return playlists
    .flatMap((playlist, at): PlaylistEntry[] => {
      const { chat, owner } = playlist
      const chatTitle = titles.get(chat)
      const cover = firstTracks[at]?.coverFileId
      if (chatTitle === undefined) return []
      return [
        {
          ...playlist,
          owner: { id: owner, name: chats.get(chat)?.(owner) ?? '' },
          chatTitle,
          ...(isNonEmptyString(cover) && { cover }),
          ...(chat === storageChat && { personal: true as const }),
        },
      ]
    })
    .sort(
      (a, b) =>
        compareStrings(a.chat, b.chat) ||
        compareStrings(a.owner.id, b.owner.id) ||
        compareStrings(a.name, b.name),
    )
}

async function readPlaylist(
  { service, db }: CollectionsSource,
  place: CollectionRef,
): Promise<StoredPlaylist | undefined> {
  const { chat, owner, name } = place
  const { exists, title = '', description } = await service.collection(chat, owner, name)
  if (!exists || !description) return undefined
  const [values, mayWrite, updatedAt] = await Promise.all([
    service.values(chat, owner, name),
    service.mayWrite(chat, owner, name),
    collectionStamp(db, place),
  ])
  // Those who join an enhanced chat later can read neither, and would take the playlist for an empty one.
  if (!title && !values.length) return undefined
  const [first] = values.map(trackOf).sort(compareTracks)
  return {
    ...place,
    title,
    tracks: values.length,
    updatedAt,
    mayWrite,
    ...(first && { firstTrack: first.file }),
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
  const now = nowMicroseconds()
  // A playlist's owner can give a change any time. One in the future would keep it above all others.
  return times
    .filter((at) => !isTooFarAhead(Number(at), now))
    .reduce<number>((last, at) => Math.max(last, Number(at) || 0), 0)
}
