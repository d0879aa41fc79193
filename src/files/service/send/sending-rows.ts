import { Listeners } from '@/base/listeners'

export const SENDING_DONE_RETENTION_MS = 1_500
export const SENDING_FAILED_RETENTION_MS = 15_000

export interface SendingRow {
  id: string
  chatId: string
  name: string
  size: number
  phase: 'queued' | 'encrypting' | 'announcing' | 'done' | 'failed'
  /** How many of the file's bytes have been encrypted. */
  bytesSealed: number
  error?: string
}

export interface SendingRowsOptions {
  doneRetentionMs?: number
  failedRetentionMs?: number
}

type RowChange = (row: SendingRow) => Partial<SendingRow>

const hasEnded = ({ phase }: SendingRow): boolean => phase === 'done' || phase === 'failed'

/**
 * The progress of the files being sent. A chat's rows stay until all of them have ended, and a
 * little longer. Calls for an unknown id do nothing.
 */
export class SendingRows {
  readonly #rows = new Map<string, SendingRow>()
  /** When to forget each row of an idle chat, on the clock of `performance.now()`. */
  readonly #expiries = new Map<string, number>()
  /** One timer for all rows, because a chat can keep thousands, and each new file stops their expiry. */
  #timer: ReturnType<typeof setTimeout> | undefined
  /** The rows that may not end yet, each with the ending that it has reached so far. */
  readonly #deferred = new Map<string, RowChange>()
  readonly #listeners = new Listeners('[SendingRows] A listener failed:')

  constructor(private readonly options: SendingRowsOptions = {}) {}

  rows = (chatId?: string): SendingRow[] =>
    [...this.#rows.values()].flatMap((row) => (!chatId || row.chatId === chatId ? { ...row } : []))

  onChanged = (listener: () => void): (() => void) => this.#listeners.add(listener)

  accept(files: readonly Pick<SendingRow, 'id' | 'chatId' | 'name' | 'size'>[]): void {
    const busy = new Set(files.map(({ chatId }) => chatId))
    for (const { id, chatId } of this.#rows.values())
      if (busy.has(chatId)) this.#expiries.delete(id)
    for (const file of files) this.#rows.set(file.id, { ...file, phase: 'queued', bytesSealed: 0 })
    this.#listeners.emit()
  }

  start(id: string): void {
    this.#change(id, () => ({ phase: 'encrypting' }))
  }

  progress(id: string, bytes: number): void {
    const row = this.#rows.get(id)
    const bytesSealed = Math.min(bytes, row?.size ?? 0)
    if (row && bytesSealed > row.bytesSealed) this.#change(id, () => ({ bytesSealed }))
  }

  announcing(id: string): void {
    this.#change(id, ({ size }) => ({ phase: 'announcing', bytesSealed: size }))
  }

  finish(id: string): void {
    this.#end(id, ({ size }) => ({ phase: 'done', bytesSealed: size }))
  }

  fail(id: string, error: string): void {
    // A row that was already done has been given the shorter retention.
    this.#expiries.delete(id)
    this.#end(id, () => ({ phase: 'failed', error }))
  }

  /** Delays a row's change to "done" or "failed" until the returned function is called. */
  deferEnd(id: string): () => void {
    this.#deferred.set(id, () => ({}))
    return () => {
      const ending = this.#deferred.get(id)
      this.#deferred.delete(id)
      if (ending) this.#change(id, ending)
    }
  }

  #end(id: string, ending: RowChange): void {
    if (this.#deferred.has(id)) this.#deferred.set(id, ending)
    else this.#change(id, ending)
  }

  #change(id: string, changes: RowChange): void {
    const row = this.#rows.get(id)
    if (!row) return
    Object.assign(row, changes(row))
    if (hasEnded(row)) this.#expireIfIdle(row.chatId)
    this.#listeners.emit()
  }

  #expireIfIdle(chatId: string): void {
    const rows = [...this.#rows.values()].filter((row) => row.chatId === chatId)
    if (!rows.every(hasEnded)) return
    const {
      doneRetentionMs = SENDING_DONE_RETENTION_MS,
      failedRetentionMs = SENDING_FAILED_RETENTION_MS,
    } = this.options
    const now = performance.now()
    for (const { id, phase } of rows)
      if (!this.#expiries.has(id))
        this.#expiries.set(id, now + (phase === 'failed' ? failedRetentionMs : doneRetentionMs))
    this.#awaitExpiry()
  }

  #awaitExpiry(): void {
    clearTimeout(this.#timer)
    let next = Infinity
    for (const expiry of this.#expiries.values()) next = Math.min(next, expiry)
    if (next === Infinity) return
    this.#timer = setTimeout(() => this.#forgetExpired(), next - performance.now())
  }

  #forgetExpired(): void {
    const { size } = this.#rows
    const now = performance.now()
    for (const [id, expiry] of this.#expiries) {
      if (expiry > now) continue
      this.#expiries.delete(id)
      this.#rows.delete(id)
    }
    if (this.#rows.size < size) this.#listeners.emit()
    this.#awaitExpiry()
  }
}
