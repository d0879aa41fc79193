import { omitNullish } from '@/protocol/encoding'
import { infoTagsOf } from '@/protocol/events/info-tags'
import type { FileMetadataRow } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import type { FileEntry } from '../../contract/types'
import type { FilesSource } from '../deps'
import { gatheredBuilds } from './builds'
import { requireChat, sourceOf, type View } from './start'
import { renew, TableNews } from './stored'

/** Each piece of a file that arrives changes its row. */
const FILES_GAP_MS = 100

export const watchFiles: View<'files'> = ({ files }, params, deliver) => {
  const source = sourceOf(files, 'files')
  const chat = requireChat('files', params)
  const list = new ChatFiles(source, chat, params.includeParts ?? false)
  const builds = gatheredBuilds('files', FILES_GAP_MS, list.build, (entries) =>
    deliver({ chatId: chat, files: entries }),
  )
  const stop = watchTable('fileMetadata', (ids) => {
    list.news.note(ids)
    builds.start()
  })
  return () => {
    stop()
    builds.stop()
  }
}

/** The files of a chat. Entries stay the same objects until they change. */
class ChatFiles {
  readonly news = new TableNews()
  readonly #shown = new Map<string, FileEntry>()

  constructor(
    private readonly source: FilesSource,
    private readonly chat: string,
    private readonly withParts: boolean,
  ) {}

  /** All entries, the newest first; nothing when only files of other chats changed. */
  readonly build = async (): Promise<FileEntry[] | undefined> => {
    const changed = this.news.take()
    try {
      if (!(await this.#read(changed)) && changed) return undefined
    } catch (error) {
      this.news.note()
      throw error
    }
    return [...this.#shown.values()].sort((a, b) => Number(b.createdAt) - Number(a.createdAt))
  }

  /** Answers whether an entry became another. */
  async #read(changed: readonly string[] | undefined): Promise<boolean> {
    const shown = this.#shown
    const { fileMetadata } = this.source.db
    // What holds up a running download is not told by its row.
    const running = [...shown.values()].filter((entry) => entry.downloading).map(({ id }) => id)
    const ids = changed && [...changed, ...running]
    const rows = ids
      ? await fileMetadata.bulkGet(ids)
      : await fileMetadata.where({ chatId: this.chat }).toArray()

    const here = new Map(rows.flatMap((row) => (this.#belongs(row) ? [[row.id, row]] : [])))
    const gone = [...(ids ?? shown.keys())].filter((id) => !here.has(id) && shown.delete(id))
    const renewed = [...here].filter(([id, row]) => renew(shown, id, fileEntry(this.source, row)))
    return gone.length + renewed.length > 0
  }

  #belongs(row: FileMetadataRow | undefined): row is FileMetadataRow {
    return row?.chatId === this.chat && (this.withParts || !row.role)
  }
}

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
