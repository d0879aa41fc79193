import type { MessageView } from '../../protocol/types'

/** A message as lists hold it. */
export interface MessageRow extends MessageView {
  orderKey?: number
  /** Rises each time the list replaces the row. */
  _v?: number
}

export interface ListBounds {
  /** Older messages exist than the list holds. */
  olderBeyond: boolean
  newerBeyond: boolean
  /** The most rows that the list keeps. */
  max: number
}

const notBuilt = (): never => {
  throw new Error('[ChatMessageCache] Not built yet')
}

/** The ordered messages of one chat. */
export class ChatMessageCache {
  constructor(protected readonly changed: () => void = () => {}) {}

  readonly items: readonly MessageRow[] = []
  readonly length: number = 0
  readonly version: number = 0
  readonly bounds: ListBounds | undefined = undefined
  insert: (row: MessageRow) => boolean = notBuilt
  admit: (row: MessageRow) => boolean = notBuilt
  applyWindow: (
    rows: readonly MessageRow[],
    bounds: Omit<ListBounds, 'max'> & { max?: number },
  ) => void = notBuilt
  merge: (rows: readonly MessageRow[]) => { inserted: number; updated: number } = notBuilt
  replaceAll: (rows: readonly MessageRow[]) => void = notBuilt
  update: (id: string, patch: Partial<MessageRow>) => boolean = notBuilt
  insertBulk: (rows: readonly MessageRow[]) => number = notBuilt
  setBounds: (bounds: ListBounds) => void = notBuilt
  trimStart: (count: number) => number = notBuilt
  trimEnd: (count: number) => number = notBuilt
  clear: () => void = notBuilt
  get: (id: string) => MessageRow | undefined = notBuilt
  has: (id: string) => boolean = notBuilt
  getIndex: (id: string) => number | undefined = notBuilt
  slice: (from?: number, to?: number) => MessageRow[] = notBuilt
  filter: (test: (row: MessageRow) => boolean) => MessageRow[] = notBuilt
  getOldestTimestamp: () => Date | undefined = notBuilt
  getNewestTimestamp: () => Date | undefined = notBuilt
  touch: () => void = notBuilt
}
