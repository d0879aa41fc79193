/*
 * Keeps a live chat list for the current identity and delivers it whenever its rows or their order
 * change. Table watchers note the changed ids in trackers and start a batched build, which then
 * re-reads just those records, seats and shared facts. The build recreates the outdated rows,
 * marks duplicates, asks whether left chats can be returned to, and sorts the result. These steps
 * share the maps held by one list object and depend on their order, because each reads what the
 * previous one stored. A change of identity discards that object and starts with a new one.
 */
import { logError } from '@/base/errors'
import { isNonEmptyString, omitNullish } from '@/base/values'
import { groupBy } from '@/base/group-by'
import { isDeepEqual } from '@/base/is-deep-equal'
import { peerDidOf, resolveDirectChatTitles } from '@/chat/send/direct-chat-titles'
import type { ChatRow as ChatRecord, SeatRow, TableName } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import { seatsInAllChats } from '@/storage/user/identities'
import type { LocalAvatars } from '@/storage/user/local-avatars'
import type { ChatRow, StopWatch } from '../../contract/types'
import type { ChatsSource } from '../deps'
import { PINNED_COLLECTION, pinnedChatTimes } from '@/collections/personal/pins'
import { createBatchedViewBuilder } from './view-builder'
import { type ChatFacts, chatListRow, type OwnSeatFacts, sortChatRows } from './chat-rows'
import { requireSource, type ViewWatcher } from './view-watcher'
import { findDuplicateChats } from './duplicate-chats'
import { setIfChanged, ChangedRowTracker } from './database-changes'

export const CHAT_LIST_GAP_MS = 80

export const watchChats: ViewWatcher<'chats'> = ({ chats }, _, deliver) => {
  const source = requireSource(chats, 'chats')
  let stop = watchChatList(source, deliver)
  // Nicknames, pins and mutes depend on the identity, so start over when it changes.
  const stopIdentity = source.onIdentityChanged?.(() => {
    // The old list is stopped first, so that two lists never deliver to the same callback.
    stop()
    stop = watchChatList(source, deliver)
  })
  return () => {
    // Ending the identity subscription first means that no new list can be started after the
    // current one is stopped.
    stopIdentity?.()
    stop()
  }
}

function watchChatList(source: ChatsSource, deliver: (rows: ChatRow[]) => void): StopWatch {
  const list = new ChatList(source)
  const builds = createBatchedViewBuilder('chats', CHAT_LIST_GAP_MS, list.build, deliver)
  const stops = list.tables.map(([table, tracker]) =>
    watchTable(table, (ids) => {
      // The ids must be noted before the build starts, or it could run without seeing them.
      tracker.note(ids)
      builds.start()
    }),
  )
  // Pools have no tracker. Each build reads them anew and `#readFacts` compares them with the
  // previous value, so starting a build is enough.
  const stopPools = source.onPoolsChanged?.(builds.start)
  return () => {
    for (const stop of stops) stop()
    stopPools?.()
    builds.stop()
  }
}

/** The chat list of one identity. Each build re-reads and recreates only the rows that changed. */
class ChatList {
  /**
   * For each tracker, an undefined result of `take()` is handled as "any row may have changed" and
   * an empty array as "none did".
   */
  readonly #chats = new ChangedRowTracker()
  readonly #seats = new ChangedRowTracker()
  readonly #contacts = new ChangedRowTracker()
  /**
   * Shared by two tables, so the ids in it are mixed. They are never looked up; only whether there
   * are any matters.
   */
  readonly #pins = new ChangedRowTracker()
  /** The tables the list depends on, each with the tracker of its changed rows. */
  readonly tables: readonly [TableName, ChangedRowTracker][] = [
    ['chats', this.#chats],
    ['chatIntroductions', this.#seats],
    ['contacts', this.#contacts],
    ['collectionValues', this.#pins],
    ['localUsers', this.#pins],
  ]

  readonly #records = new Map<string, ChatRecord>()
  /**
   * Rows are replaced, not edited in place, because `build` detects changes by comparing object
   * references.
   */
  readonly #rows = new Map<string, ChatRow>()
  /** The seats of all local identities, by `seatKey`. */
  readonly #ownSeats = new Map<string, OwnSeatFacts>()
  /**
   * Keyed by local avatar id. `#readSeats` refreshes it when seats change, and `#ownDidOf` uses it
   * to find which own identity a chat belongs to.
   */
  #avatars: LocalAvatars = new Map()
  /** The titles of direct chats, each with the DID of the peer that it was read for. */
  readonly #titles = new Map<string, { peer: string | undefined; title: string | undefined }>()
  #nicknames: ChatFacts['nicknames'] = new Map()
  #pinned: ChatFacts['pins'] = new Map()
  #pools: ChatFacts['pools']
  /**
   * The list that `build` returned last, kept to recognise a build that changed nothing.
   */
  #shown: ChatRow[] | undefined

  constructor(private readonly source: ChatsSource) {}

  /** Returns all rows in display order, or undefined if nothing changed. */
  readonly build = async (): Promise<ChatRow[] | undefined> => {
    try {
      // Rows have to be current before duplicates are searched, and the ids from `#update` tell
      // that search which chats to look at again.
      await this.#markDuplicates(await this.#update())
      const rows = await Promise.all(Array.from(this.#rows.values(), this.#withReturn))
      const sorted = sortChatRows(rows, this.#pinned)
      const before = this.#shown
      // The list counts as the same only if every position holds the same row object. Two chats
      // swapping places is therefore a change, even when neither row was recreated.
      const isSameList =
        before?.length === sorted.length && sorted.every((row, at) => row === before[at])
      return isSameList ? undefined : (this.#shown = sorted)
    } catch (error) {
      // The failed build has already taken the ids out of the trackers. Noting without ids makes
      // the next build read everything instead of missing those changes.
      for (const [, tracker] of this.tables) tracker.note()
      throw error
    }
  }

  /** Updates the rows of the chats that may have changed, and returns their ids. */
  async #update(): Promise<ReadonlySet<string>> {
    // Remembered before `#readFacts` may replace the map, so that the reference comparison below
    // can tell whether nicknames changed.
    const nicknames = this.#nicknames
    const [chats, seats, areFactsNew] = await Promise.all([
      this.#readChats(),
      this.#readSeats(),
      this.#readFacts(),
    ])
    const records = [...this.#records.values()]
    // The set mixes chat ids and DIDs. Looking up the peer's DID as well catches a direct chat
    // whose peer changed their seat in some other chat.
    const areSeatsNew = (record: ChatRecord) =>
      !seats || seats.has(record.id) || seats.has(peerDidOf(record, this.#ownDidOf(record)) ?? '')
    const changed = records.filter((record) => chats.has(record.id) || areSeatsNew(record))
    const isTitleNew = (record: ChatRecord) =>
      nicknames !== this.#nicknames ||
      areSeatsNew(record) ||
      this.#titles.get(record.id)?.peer !== peerDidOf(record, this.#ownDidOf(record))
    // Titles must be stored before the rows are built, because `directTitleOf` only looks them up
    // in `#titles`.
    await this.#readTitles(records.filter((each) => each.type === 'direct' && isTitleNew(each)))

    const facts: ChatFacts = {
      ownDidOf: this.#ownDidOf,
      nicknames: this.#nicknames,
      ownSeatIn: (record) => this.#ownSeats.get(seatKey(record.id, this.#ownDidOf(record))),
      pins: this.#pinned,
      pools: this.#pools,
      directTitleOf: ({ id }) => this.#titles.get(id)?.title,
    }
    // Shared facts can affect any row. With 200 chats, one changed chat record recreates one row,
    // while one changed nickname recreates all 200.
    const outdated = areFactsNew ? records : changed
    for (const record of outdated) {
      const row = chatListRow(record, facts)
      // Keep the previous values until they have been recomputed.
      const { returnable, duplicateOf } = this.#rows.get(record.id) ?? {}
      // The earlier answer about returning is carried over only while the chat is still left;
      // after rejoining it is dropped.
      const computed = { returnable: row.leftAt && returnable, duplicateOf }
      setIfChanged(this.#rows, record.id, { ...row, ...omitNullish(computed) })
    }
    return new Set(outdated.map(({ id }) => id))
  }

  async #markDuplicates(changed: ReadonlySet<string>): Promise<void> {
    // The record exists for each row, since rows are built from records and `#readChats` deletes
    // both together.
    const ownDidIn = (id: string) => this.#ownDidOf(this.#records.get(id)!)
    // This iterator can be consumed only once, so the loop below iterates over `#rows` itself.
    const rows = this.#rows.values()
    const duplicates = await findDuplicateChats(this.source.db, rows, ownDidIn, changed)
    for (const [id, row] of this.#rows) {
      const duplicateOf = duplicates.get(id)
      // Skipping unchanged rows keeps their object references. A chat that is no longer a
      // duplicate gets undefined here and loses the field below.
      if (duplicateOf === row.duplicateOf) continue
      const { duplicateOf: _, ...others } = row
      this.#rows.set(id, { ...others, ...omitNullish({ duplicateOf }) })
    }
  }

  async #readTitles(direct: readonly ChatRecord[]): Promise<void> {
    // Titles are resolved for one own DID at a time, so chats of different local identities go in
    // separate groups. The peer is stored with the title to reveal later that it was read for
    // someone else.
    for (const [ownDid, records] of groupBy(direct, this.#ownDidOf)) {
      const titles = await resolveDirectChatTitles(this.source, records, ownDid, this.#nicknames)
      for (const record of records)
        this.#titles.set(record.id, {
          peer: peerDidOf(record, ownDid),
          title: titles.get(record.id),
        })
    }
  }

  /** Returns the DID of the own identity that the chat belongs to. */
  readonly #ownDidOf = ({ participantAvatarId = '' }: ChatRecord): string | undefined =>
    this.#avatars.get(participantAvatarId)?.did ?? this.source.myDid()

  /** Re-reads the changed chats and returns their ids. */
  async #readChats(): Promise<ReadonlySet<string>> {
    const { chats } = this.source.db
    // Taken before reading, so that a change arriving during the read is noted for the next build.
    const ids = this.#chats.take()
    const rows = ids ? await chats.bulkGet(ids) : await chats.toArray()
    const found = new Map(rows.flatMap((row) => (row ? [[row.id, row]] : [])))
    // An id that was asked for but not found belongs to a deleted chat: if a and b changed and
    // only a is found, b is dropped. After a full read, every known record is checked this way.
    for (const id of ids ?? this.#records.keys()) {
      if (found.has(id)) continue
      this.#records.delete(id)
      this.#rows.delete(id)
      this.#titles.delete(id)
    }
    for (const [id, row] of found) this.#records.set(id, row)
    return new Set(found.keys())
  }

  /** Returns the chat ids and DIDs whose seats changed, or undefined if any of them may have. */
  async #readSeats(): Promise<ReadonlySet<string> | undefined> {
    const { chatIntroductions } = this.source.db
    const ids = this.#seats.take()
    // An empty set means that no seats changed, whereas undefined would make the caller treat all
    // of them as changed.
    if (ids?.length === 0) return new Set()
    this.#avatars = await this.source.db.localAvatars()
    const ownDids = [this.source.myDid(), ...Array.from(this.#avatars.values(), ({ did }) => did)]
    const changed = ids && (await chatIntroductions.bulkGet(ids))
    const seats = changed?.flatMap((seat) => seat ?? [])
    // A deleted seat cannot be traced to its chat or person, so reload everything.
    if (!seats || seats.length < ids!.length) {
      const own = await seatsInAllChats(this.source.db, ownDids.filter(isNonEmptyString))
      this.#ownSeats.clear()
      this.#takeOwnSeats(own)
      return undefined
    }
    // Only own seats are stored, but the result below also names other people's seats, because
    // those can alter direct chat titles.
    this.#takeOwnSeats(seats.filter(({ avatarDid }) => ownDids.includes(avatarDid)))
    return new Set(seats.flatMap(({ chatId, avatarDid }) => [chatId, avatarDid]))
  }

  #takeOwnSeats(own: readonly SeatRow[]): void {
    for (const { id, chatId, avatarDid, isActive, leftReason, mutedUntil, roles } of own) {
      // Comparing ids lets a seat close itself: if s1 is known as active, an inactive s1 replaces
      // it, but an inactive s2 is skipped. An active seat replaces whatever is known, so the
      // reading order does not matter.
      const known = this.#ownSeats.get(seatKey(chatId, avatarDid))
      // Older versions kept a closed seat beside the active one.
      if (known?.isActive && !isActive && known.id !== id) continue
      const facts = { id, isActive, ...omitNullish({ leftReason, mutedUntil, roles }) }
      this.#ownSeats.set(seatKey(chatId, avatarDid), facts)
    }
  }

  /** Reads the data shared by all rows (nicknames, pins, pools) and returns whether it changed. */
  async #readFacts(): Promise<boolean> {
    const { source } = this
    // This same map is kept if the nicknames turn out equal, since `#update` compares references
    // to decide whether to read all direct titles again.
    const before = this.#nicknames
    const [read, pinned] = await Promise.all([
      this.#contacts.take()?.length === 0 ? before : readNicknames(source),
      this.#pins.take()?.length === 0 ? this.#pinned : loadPinnedChats(source),
    ])
    // Most changes of contacts are no changes of nicknames.
    const nicknames = isDeepEqual([...read], [...before]) ? before : read
    const pools = source.pools?.()
    const isSameAsBefore =
      nicknames === before && pinned === this.#pinned && isDeepEqual(pools, this.#pools)
    this.#nicknames = nicknames
    this.#pinned = pinned
    this.#pools = pools
    return !isSameAsBefore
  }

  /**
   * Adds the answer about returning to a left chat. It is asked on each build, and the row object
   * is kept if the answer is the same, so that asking alone does not cause a delivery.
   */
  readonly #withReturn = async (row: ChatRow): Promise<ChatRow> => {
    if (!row.leftAt || !this.source.returnable) return row
    const returnable = await this.#mayReturn(row.id)
    if (returnable === row.returnable) return row
    const { returnable: _, ...others } = row
    const next = returnable === undefined ? others : { ...others, returnable }
    // Stored as well as returned, so that the next build compares with this row.
    this.#rows.set(row.id, next)
    return next
  }

  async #mayReturn(chat: string): Promise<boolean | undefined> {
    try {
      // The await is needed here: without it a rejection would bypass this catch and fail the
      // build of the whole list.
      return await this.source.returnable?.(chat)
    } catch (error) {
      logError(`[chats] Возврат в ${chat.slice(-12)} не посчитан:`)(error)
      return undefined
    }
  }
}

/**
 * Joins chat and DID with a space, so chat c and DID anna give `c anna`. Both storing and looking
 * up seats must go through this function.
 */
const seatKey = (chatId: string, did = ''): string => `${chatId} ${did}`

/**
 * Maps DIDs to nicknames for the current local user. Contacts without a nickname are left out, and
 * without a local user the map is empty.
 */
export async function readNicknames(
  source: Pick<ChatsSource, 'db' | 'localUserId'>,
): Promise<Map<string, string>> {
  const localUserId = source.localUserId()
  const contacts = localUserId ? await source.db.contacts.where({ localUserId }).toArray() : []
  return new Map(
    contacts.flatMap(({ avatarDid, nickname }) => (nickname ? [[avatarDid, nickname]] : [])),
  )
}

/**
 * Pins are stored as a collection in the user's sync chat under their own DID. If either is
 * missing, nothing counts as pinned.
 */
async function loadPinnedChats(source: ChatsSource): Promise<ChatFacts['pins']> {
  const { localUsers, collectionValues } = source.db
  const user = await localUsers.toCollection().first()
  const owner = source.myDid()
  if (!user?.syncChatId || !owner) return new Map()
  const values = await collectionValues
    .where('[chatId+owner+name]')
    .equals([user.syncChatId, owner, PINNED_COLLECTION])
    .toArray()
  return pinnedChatTimes(values.map(({ key, state }) => ({ key: String(key), state })))
}
