import { asFiniteNumber, isNonEmptyString } from '@/base/values'
import { fieldsOf } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import { MAX_LATE } from '@/storage/messages/read-cursors'
import { accountTimeNow } from '@/storage/messages/relay-clock'
import type { ReadCursorRow } from '@/storage/schema'
import type { AccountRecords, AccountSnapshot, SharedThing } from './account-records'
import { stripKeyPrefix } from './record-store'

const READ = 'read'
const READ_WRITE_INTERVAL_MS = 1000

export type PositionKind = 'video' | 'audio' | 'voice'

export interface PositionChange {
  kind: PositionKind
  fileId: string
  /** Undefined if the position was forgotten. */
  position?: number | undefined
  duration?: number | undefined
  byUser?: boolean | undefined
}

export interface PositionStore {
  setPublisher(publisher: ((change: PositionChange) => void) | null): void
  /** Publishes the playback positions that have never been published, and returns their count. */
  migrateToCollections(isVoice: (fileId: string) => Promise<boolean>): Promise<number>
  applyRemote(
    kind: PositionKind,
    fileId: string,
    state: { position: number; duration: number; updatedAt: Date },
  ): Promise<unknown>
}

interface SharedPlayPositionsDeps {
  records: AccountRecords
  positions: PositionStore
  db: ChatDatabase
}

/** Shares where the user has stopped in videos, audio files and voice messages. */
export function sharedPlayPositions(deps: SharedPlayPositionsDeps): SharedThing[] {
  const { records, positions, db } = deps
  let hasMigrated = false

  function publish({ kind, fileId, position, duration = 0, byUser }: PositionChange): void {
    const body = { t: { y: 'file', i: fileId }, s: { s: position, d: duration } }
    const options = { origin: byUser ? 'user' : 'auto' } as const
    void records.write(kind, `file:${fileId}`, position === undefined ? undefined : body, options)
  }

  /** Every start meets every record again, so all are compared with one read of what is stored. */
  async function apply(kind: PositionKind, { values }: AccountSnapshot): Promise<void> {
    if (!values.length) return
    const rows = await db.mediaPositions.toArray()
    const stored = new Map(rows.map((row) => [row.fileId, row]))
    for (const { key, state, ts } of values) {
      const { s, d } = fieldsOf(state)
      const [fileId, position] = [stripKeyPrefix('file:', key), asFiniteNumber(s)]
      if (!fileId || position === undefined) continue
      const updatedAt = new Date(ts / 1000)
      const known = stored.get(fileId)
      const lead = +updatedAt - Number(known?.updatedAt ?? 0)
      // While one device's clock is ahead, the others date their records only microseconds after its last
      // one, so a new position can have the date of the stored one.
      if (lead < 0 || (lead === 0 && position === known?.position)) continue
      const duration = asFiniteNumber(d) ?? 0
      await positions.applyRemote(kind, fileId, { position, duration, updatedAt })
    }
  }

  const isVoice = async (fileId: string) =>
    (await db.messagesView.where({ fileRefs: fileId }).toArray()).some(
      ({ type }) => type === 'voice',
    )

  async function migrate({ isCaughtUp }: AccountSnapshot): Promise<void> {
    if (hasMigrated || !isCaughtUp) return
    hasMigrated = true
    const moved = await positions.migrateToCollections(isVoice)
    if (moved) console.log(`[AccountRecords] ${moved} play positions published`)
  }

  return [
    {
      name: 'video',
      start() {
        positions.setPublisher(publish)
        return () => positions.setPublisher(null)
      },
      async apply(snapshot) {
        await apply('video', snapshot)
        await migrate(snapshot)
      },
    },
    { name: 'audio', apply: (snapshot) => apply('audio', snapshot) },
    { name: 'voice', apply: (snapshot) => apply('voice', snapshot) },
  ]
}

/** The messages of a chat that came late to a device, and how far the user has read there. */
export interface LateMark {
  readAt: number
  ids: readonly string[]
}

/** What a record holds, apart from the time of writing, which is the `t` of one with late messages. */
type ReadState = { t: number } | { at: number; late: readonly string[] }

interface SharedReadMarksDeps {
  records: AccountRecords
  setReadWriter: (writer: ((chatId: string, readAt: number) => void) | null) => void
  /** Returns the owner's stored read position in each chat. */
  readMarks(owner: string): Promise<Map<string, number>>
  advanceReadCursor(chatId: string, readAt: number): Promise<void>
  /** Calls the listener when messages have come late, or stay late while the user reads on. */
  onLate: (listener: (cursor: ReadCursorRow) => void) => () => void
  followLate(chatId: string, late: LateMark): Promise<void>
}

/**
 * Shares how far the user has read each chat, and which messages have come late. These have records of
 * their own, because a chat's read mark can only be replaced by a higher one.
 */
export class SharedReadMarks implements SharedThing {
  readonly name = READ
  /** The records that were written within the last second, by owner and key, with the next state. */
  readonly #throttled = new Map<string, { next?: ReadState }>()
  /**
   * The last record applied, by owner and key. The read cursor clamps a future-dated mark, so
   * applying the same mark again later would mark newer messages as read.
   */
  readonly #applied = new Map<string, number>()

  constructor(private readonly deps: SharedReadMarksDeps) {}

  start(): () => void {
    const { records, setReadWriter, onLate } = this.deps
    setReadWriter((chatId, t) => this.#write('chat', chatId, { t }, records.target?.owner))
    const stopLate = onLate(({ chatId, avatarDid, lastReadTs, late = [] }) => {
      const ids = late.map(({ id }) => id)
      const state = { at: lastReadTs, late: ids }
      // The other identities of this device have accounts of their own.
      if (avatarDid === records.target?.owner) this.#write('late', chatId, state, avatarDid)
    })
    return () => {
      stopLate()
      setReadWriter(null)
    }
  }

  async apply({ place: { owner }, values }: AccountSnapshot): Promise<void> {
    if (!values.length) return
    // Before the read marks, so that the chats' badges do not flash.
    for (const { key, state } of values) {
      const [chatId, { t, at, late }] = [stripKeyPrefix('late:', key), fieldsOf(state)]
      const readAt = asFiniteNumber(at)
      if (!chatId || !readAt || !Array.isArray(late)) continue
      if (this.#applied.get(`${owner} ${key}`) === t) continue
      const ids = late.filter(isNonEmptyString).slice(0, MAX_LATE)
      await this.deps.followLate(chatId, { readAt, ids })
      this.#applied.set(`${owner} ${key}`, Number(t))
    }
    const stored = await this.deps.readMarks(owner)
    for (const { key, state } of values) {
      const [chatId, readAt = 0] = [stripKeyPrefix('chat:', key), asFiniteNumber(fieldsOf(state).t)]
      if (!chatId || readAt <= (stored.get(chatId) ?? 0)) continue
      if (this.#applied.get(`${owner} ${key}`) === readAt) continue
      await this.deps.advanceReadCursor(chatId, readAt)
      this.#applied.set(`${owner} ${key}`, readAt)
    }
  }

  /** Writes a record at most once a second, and always its last state. */
  #write(kind: 'chat' | 'late', chatId: string, state: ReadState, owner: string | undefined): void {
    const key = `${kind}:${chatId}`
    const id = `${owner} ${key}`
    const throttled = this.#throttled.get(id)
    if (throttled) return void (throttled.next = state)
    setTimeout(() => {
      const next = this.#throttled.get(id)?.next
      this.#throttled.delete(id)
      if (next) this.#write(kind, chatId, next, owner)
    }, READ_WRITE_INTERVAL_MS)
    this.#throttled.set(id, {})
    // Of two records with the same key, the one with the higher `t` counts. If the other one were written
    // later, the devices would keep different ones.
    const body = { t: { y: 'chat', i: chatId }, s: { t: accountTimeNow(), ...state } }
    void this.deps.records.write(READ, key, body, { owner, origin: 'auto' })
  }
}
