/*
 * Keeps the file list of one chat up to date from the file table. A table change records ids in
 * the tracker and starts a batched build, which re-reads just those rows, merges them into the
 * entries already shown and hands over a sorted list. When the changed ids are unknown, the whole
 * chat is read instead. Entries that come out equal keep their object, so a consumer can compare
 * by identity.
 */
import { omitNullish } from '@/base/values'
import { autoDownloadSkipReason } from '@/files/auto/auto-download-decision'
import { infoTagsOf } from '@/protocol/events/info-tags'
import type { FileMetadataRow } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import type { FileEntry } from '../../contract/types'
import type { FilesSource } from '../deps'
import { createBatchedViewBuilder } from './view-builder'
import { requireChat, requireSource, type ViewWatcher } from './view-watcher'
import { setIfChanged, ChangedRowTracker } from './database-changes'

/** Rebuilds are batched because every downloaded chunk updates the file's row. */
const FILES_GAP_MS = 100

export const watchFiles: ViewWatcher<'files'> = ({ files }, params, deliver) => {
  const source = requireSource(files, 'files')
  const chat = requireChat('files', params)
  const list = new ChatFiles(source, chat, params.includeParts ?? false)
  const builds = createBatchedViewBuilder('files', FILES_GAP_MS, list.build, (entries) =>
    deliver({ chatId: chat, files: entries }),
  )
  // The ids must be noted before the build starts, because the build takes whatever the tracker
  // holds at that moment. They may belong to other chats, which the read sorts out.
  const stop = watchTable('fileMetadata', (ids) => {
    list.tracker.note(ids)
    builds.start()
  })
  return () => {
    stop()
    builds.stop()
  }
}

/** The file list of one chat. An entry keeps its object identity until it changes. */
class ChatFiles {
  /**
   * It starts with everything marked as changed, so the first build loads the whole chat.
   */
  readonly tracker = new ChangedRowTracker()
  readonly #shown = new Map<string, FileEntry>()

  constructor(
    private readonly source: FilesSource,
    private readonly chat: string,
    private readonly withParts: boolean,
  ) {}

  /** Returns all entries, newest first, or undefined if no file of this chat changed. */
  readonly build = async (): Promise<FileEntry[] | undefined> => {
    // Taken before the read, so changes that arrive while it runs are kept for the next build.
    const changed = this.tracker.take()
    try {
      // A full read returns a list even if nothing changed. That way a chat without files still
      // gets its empty list.
      if (!(await this.#read(changed)) && changed) return undefined
    } catch (error) {
      // The taken ids are no longer in the tracker, so the next build must read everything to miss
      // none of them.
      this.tracker.note()
      throw error
    }
    return [...this.#shown.values()].sort((a, b) => Number(b.createdAt) - Number(a.createdAt))
  }

  /** Re-reads the changed rows and returns whether any entry changed. */
  async #read(changed: readonly string[] | undefined): Promise<boolean> {
    const shown = this.#shown
    const { fileMetadata } = this.source.db
    // Always refresh running downloads: the reason for a stall is not stored in their rows.
    const running = [...shown.values()].filter((entry) => entry.downloading).map(({ id }) => id)
    // An undefined value must stay undefined here, since it selects the full read below. An id may
    // occur twice, which the map by id evens out.
    const ids = changed && [...changed, ...running]
    const rows = ids
      ? await fileMetadata.bulkGet(ids)
      : await fileMetadata.where({ chatId: this.chat }).toArray()

    const here = new Map(rows.flatMap((row) => (this.#belongs(row) ? [[row.id, row]] : [])))
    // After a partial read just the requested ids can be gone, after a full one any shown entry
    // can. Deleting an id that was not shown yields false, so rows of other chats do not count as
    // a change.
    const gone = [...(ids ?? shown.keys())].filter((id) => !here.has(id) && shown.delete(id))
    // The filter also stores: it has to visit each row, so it must not become a check that stops
    // at the first change.
    const renewed = [...here].filter(([id, row]) =>
      setIfChanged(shown, id, fileEntry(this.source, row)),
    )
    return gone.length + renewed.length > 0
  }

  #belongs(row: FileMetadataRow | undefined): row is FileMetadataRow {
    return row?.chatId === this.chat && (this.withParts || !row.role)
  }
}

/**
 * Optional fields without a value are left out rather than set to undefined. A row with status
 * 'none', two chunks and no download count becomes 'announced' with 0 of 2. A stall reason in the
 * row wins over the one from the source.
 */
function fileEntry(source: FilesSource, row: FileMetadataRow): FileEntry {
  const { id, chatId, senderDid, info, waveform, downloadStatus: status, chunks } = row
  const { title, artist } = infoTagsOf(info)
  const holders = source.holdersOf?.(chatId, id)
  return {
    id,
    chatId,
    name: row.name ?? '',
    mime: row.mime ?? '',
    size: row.size ?? 0,
    state: status === 'complete' || status === 'partial' ? status : 'announced',
    chunksHave: row.downloadedChunks ?? 0,
    chunksTotal: chunks?.length ?? 0,
    deleted: Boolean(row.isDeleted),
    createdAt: row.createdAt,
    ...(row.downloadActive && { downloading: true }),
    ...(senderDid && { author: { id: senderDid } }),
    ...(holders?.length && { holders }),
    ...(info?.length && { info }),
    ...(waveform?.length && { waveform }),
    ...omitNullish({
      hash: row.hash || undefined,
      stalled: row.downloadStalled || source.stalledOf?.(chatId, id),
      autoSkip: autoDownloadSkipReason(row, source.autoSkipContext?.()),
      error: row.downloadError,
      role: row.role,
      partOf: row.partOf,
      title,
      artist,
      duration: row.duration,
      width: row.width,
      height: row.height,
      coverId: row.coverFileId,
    }),
  }
}
