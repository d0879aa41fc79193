import { ValueLatch } from '@/base/latch'
import { sleep } from '@/base/sleep'
import type { ContractClient, FileEntry, StopWatch } from '../../contract/types'
import { emitFilesChanged } from './file-changes'
import { prefetchNodeThumbs, resetNodeThumbs } from './thumbnails'

// The page's copy of the file rows that the local node holds. All screens share it.

/** How long a screen waits for the first rows of a chat before it shows a file as unknown. */
const FIRST_ROWS_MS = 500

interface WatchedChat {
  /** Undefined until the first ones arrive. */
  rows: ReadonlyMap<string, FileEntry> | undefined
  /** Resolves once the first rows are there, or have taken too long. */
  loaded: Promise<unknown>
  readers: number
  stop: StopWatch
}

const watchedChats = new Map<string, WatchedChat>()
/** Rows that came with another view, such as a chat's timeline. */
const seededRows = new Map<string, FileEntry>()

/** Keeps a chat's rows current until the returned function is called. Readers share one watch. */
export function watchChatFiles(facade: ContractClient, chatId: string): StopWatch {
  const chat = watchedChats.get(chatId) ?? startWatch(facade, chatId)
  chat.readers++
  let isOver = false
  return () => {
    if (isOver) return
    isOver = true
    if (--chat.readers || watchedChats.get(chatId) !== chat) return
    chat.stop()
    forgetChat(chatId)
  }
}

function startWatch(facade: ContractClient, chatId: string): WatchedChat {
  const first = new ValueLatch<ReadonlyMap<string, FileEntry>>()
  const loaded = Promise.race([first.when(), sleep(FIRST_ROWS_MS)])
  const chat: WatchedChat = { rows: undefined, loaded, readers: 0, stop: () => {} }
  watchedChats.set(chatId, chat)
  function show({ files }: { files: readonly FileEntry[] }): void {
    const rows = new Map<string, FileEntry>()
    for (const file of files) rows.set(file.id, file)
    chat.rows = rows
    first.set(rows)
    emitFilesChanged(chatId)
    void prefetchNodeThumbs(facade, chatId, files)
  }
  chat.stop = facade.watch('files', { chat: chatId }, show, { origin: 'auto' })
  return chat
}

function forgetChat(chatId: string): void {
  watchedChats.delete(chatId)
  for (const [id, row] of seededRows) if (row.chatId === chatId) seededRows.delete(id)
}

export const nodeWatchedChats = (): string[] => [...watchedChats.keys()]

/** Whether the page has the rows of a chat, and keeps them current. */
export const hasNodeRowsOf = (chatId: string): boolean =>
  watchedChats.get(chatId)?.rows !== undefined

export async function whenNodeRowsLoaded(): Promise<void> {
  await Promise.all([...watchedChats.values()].map(({ loaded }) => loaded))
}

/** Returns the rows of a watched chat. */
export const nodeChatFiles = (chatId: string): FileEntry[] => [
  ...(watchedChats.get(chatId)?.rows?.values() ?? []),
]

export function nodeFileRow(fileId: string): FileEntry | undefined {
  for (const { rows } of watchedChats.values()) {
    const row = rows?.get(fileId)
    if (row) return row
  }
  return seededRows.get(fileId)
}

export const nodeFileChat = (fileId: string): string | undefined => nodeFileRow(fileId)?.chatId

/** Takes in rows that came with another view. A watched chat's own list goes before them. */
export function seedNodeFileRows(chatId: string, rows: readonly FileEntry[]): void {
  let hasChanged = false
  for (const row of rows) {
    const known = seededRows.get(row.id)
    if (known === row || JSON.stringify(known) === JSON.stringify(row)) continue
    seededRows.set(row.id, row)
    hasChanged = true
  }
  if (hasChanged) emitFilesChanged(chatId)
}

/** Ends all watches, and forgets all rows and thumbnails. */
export function resetNodeFiles(): void {
  for (const { stop } of watchedChats.values()) stop()
  watchedChats.clear()
  seededRows.clear()
  resetNodeThumbs()
}
