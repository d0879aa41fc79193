import { sleep } from '@/base/sleep'
import type { Bytes } from '@/protocol/encoding'
import { chunkRangeReader, type RangeReader } from '../chunks/range-reader'
import type { FileDatabase } from './deps'
import type { Downloads } from './downloads'
import { findLiveRow } from './file-rows'
import { importKeys } from './stored-chunks'
import type { WantedChunksChannel } from './wanted-chunks'

export const FETCH_CHUNKS_TIMEOUT_MS = 60_000
export const READ_AHEAD_CHUNKS = 16
/** How often the store is checked while another tab is downloading the file. */
const OTHER_TAB_POLL_MS = 100

interface Deps {
  db: FileDatabase
  downloads: Pick<Downloads, 'running' | 'runningOrChunksOnly'>
  otherTabs: Pick<WantedChunksChannel, 'ask'>
}

/** Starts fetching a file's chunks for streaming. Resolves once the download has started. */
export async function ensureChunkDownload(
  { downloads }: Deps,
  fileId: string,
  chatId: string,
  background = false,
): Promise<void> {
  if (downloads.running(fileId)) return
  const download = downloads.runningOrChunksOnly(fileId, chatId, background)
  await Promise.race([download.transfer.when(), download.result])
}

/** Resolves once these chunks of a file are stored. Missing ones are fetched ahead of the rest. */
export async function fetchChunks(
  { db, downloads, otherTabs }: Deps,
  fileId: string,
  chatId: string,
  hashes: readonly string[],
  waitMs = FETCH_CHUNKS_TIMEOUT_MS,
): Promise<void> {
  const deadline = performance.now() + waitMs
  let hasAskedTabs = false
  for (;;) {
    const held = new Set(await db.fileChunks.filterAvailable(hashes))
    const missing = hashes.filter((hash) => !held.has(hash))
    if (!missing.length) return
    if (performance.now() >= deadline)
      throw new Error(
        `whenStored: ${missing.length} chunks of ${fileId} did not arrive in ${waitMs}ms`,
      )

    const download = downloads.runningOrChunksOnly(fileId, chatId)
    download.skipQueue()
    const pause = sleep(OTHER_TAB_POLL_MS)
    await Promise.race([download.transfer.when(), download.result, pause])
    const transfer = download.transfer.current
    if (transfer?.prioritize(fileId, missing)) return transfer.whenStored(fileId, missing, waitMs)
    if (!hasAskedTabs) otherTabs.ask(fileId, missing)
    hasAskedTabs = true
    await pause
  }
}

/** Returns a reader that fetches missing chunks on demand. Undefined unless the file can be read. */
export async function openRangeReader(
  deps: Deps,
  fileId: string,
): Promise<RangeReader | undefined> {
  const { fileChunks } = deps.db
  const row = await findLiveRow(deps.db, fileId)
  if (!row?.ek) return undefined
  const { chatId, chunks, size, chunkSize } = row

  async function getChunk(hash: string, index: number): Promise<Bytes | undefined> {
    const held = await fileChunks.get(hash)
    if (held) return held
    try {
      await fetchChunks(deps, fileId, chatId, [hash])
      const ahead = chunks.slice(index + 1, index + 1 + READ_AHEAD_CHUNKS)
      // If the look-ahead fails, the read that needs those chunks asks again and reports it.
      fetchChunks(deps, fileId, chatId, ahead).catch(() => {})
    } catch (error) {
      console.warn(`[FileService] Кусок ${hash} не докачан:`, error)
    }
    return fileChunks.get(hash)
  }

  return chunkRangeReader({ size, chunkSize, chunks, getChunk }, ...(await importKeys(row)))
}
