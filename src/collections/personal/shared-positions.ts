import { asFiniteNumber } from '@/base/values'
import { fieldsOf } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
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
    const stored = new Map(rows.map(({ fileId, updatedAt }) => [String(fileId), Number(updatedAt)]))
    for (const { key, state, ts } of values) {
      const { s, d } = fieldsOf(state)
      const [fileId, position] = [stripKeyPrefix('file:', key), asFiniteNumber(s)]
      const updatedAt = new Date(ts / 1000)
      if (!fileId || position === undefined || +updatedAt <= (stored.get(fileId) ?? 0)) continue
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

interface SharedReadMarksDeps {
  records: AccountRecords
  setReadWriter: (writer: ((chatId: string, readAt: number) => void) | null) => void
  /** Returns the owner's stored read position in each chat. */
  readMarks(owner: string): Promise<Map<string, number>>
  advanceReadCursor(chatId: string, readAt: number): Promise<void>
}

/** Shares how far the user has read each chat. */
export class SharedReadMarks implements SharedThing {
  readonly name = READ
  /** The marks that were written within the last second, by owner and chat, with the next one. */
  readonly #throttled = new Map<string, { next?: number }>()
  /**
   * The last read mark applied, by owner and chat. The read cursor clamps a future-dated mark, so
   * applying the same mark again later would mark newer messages as read.
   */
  readonly #applied = new Map<string, number>()

  constructor(private readonly deps: SharedReadMarksDeps) {}

  start(): () => void {
    const { records, setReadWriter } = this.deps
    setReadWriter((chatId, readAt) => this.#write(chatId, readAt, records.target?.owner))
    return () => this.deps.setReadWriter(null)
  }

  async apply({ place: { owner }, values }: AccountSnapshot): Promise<void> {
    if (!values.length) return
    const stored = await this.deps.readMarks(owner)
    for (const { key, state } of values) {
      const [chatId, readAt = 0] = [stripKeyPrefix('chat:', key), asFiniteNumber(fieldsOf(state).t)]
      if (!chatId || readAt <= (stored.get(chatId) ?? 0)) continue
      if (this.#applied.get(`${owner} ${chatId}`) === readAt) continue
      await this.deps.advanceReadCursor(chatId, readAt)
      this.#applied.set(`${owner} ${chatId}`, readAt)
    }
  }

  /** Writes a chat's mark at most once a second, and always the last one. */
  #write(chatId: string, readAt: number, owner: string | undefined): void {
    const id = `${owner} ${chatId}`
    const throttled = this.#throttled.get(id)
    if (throttled) return void (throttled.next = readAt)
    setTimeout(() => {
      const next = this.#throttled.get(id)?.next
      this.#throttled.delete(id)
      if (next) this.#write(chatId, next, owner)
    }, READ_WRITE_INTERVAL_MS)
    this.#throttled.set(id, {})
    const body = { t: { y: 'chat', i: chatId }, s: { t: readAt } }
    void this.deps.records.write(READ, `chat:${chatId}`, body, { owner, origin: 'auto' })
  }
}
