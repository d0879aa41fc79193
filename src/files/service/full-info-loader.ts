import {
  assertFullInfoSize,
  fullFileInfoRef,
  mergeFullFileInfo,
  parseFullFileInfo,
} from '@/protocol/events/file-info'
import type { InfoBlock } from '@/protocol/types'
import type { FileDatabase } from './deps'
import type { Downloads } from './downloads'
import { findLinkedFile, findRowInChat } from './file-rows'

/** Reads the info lists that were too long to send inline and travel as side files. */
export class FullInfoLoader {
  /** The parsed side files by id, including those being loaded. Failures are not kept. */
  readonly #loads = new Map<string, Promise<InfoBlock[] | undefined>>()

  constructor(
    private readonly db: FileDatabase,
    private readonly downloads: Pick<Downloads, 'downloadFile'>,
  ) {}

  /**
   * Returns a file's full info list, or its inline list if the side file cannot be read. Rejects if
   * the side file is too large.
   */
  async fullFileInfo(chatId: string, fileId: string): Promise<InfoBlock[] | undefined> {
    const row = await findRowInChat(this.db, fileId, chatId)
    const sideFileId = fullFileInfoRef(row?.info)?.id
    if (!row || !sideFileId) return row?.info
    const sideFile = await findLinkedFile(this.db, row, sideFileId)
    if (!sideFile) return row.info
    assertFullInfoSize(sideFile)

    const load = this.#loads.get(sideFileId) ?? this.#load(sideFileId, chatId)
    this.#loads.set(sideFileId, load)
    const full = await load
    if (!full) this.#loads.delete(sideFileId)
    // The side file is from the time of sending, so it must not bring back what was edited since.
    const edited = new Set(row.infoVersions?.map(({ kind }) => kind))
    return mergeFullFileInfo(
      row.info,
      full?.filter(({ t }) => !edited.has(t)),
    )
  }

  async #load(sideFileId: string, chatId: string): Promise<InfoBlock[] | undefined> {
    try {
      const bytes = await this.downloads.downloadFile(sideFileId, chatId)
      const blocks = parseFullFileInfo(await bytes.text())
      if (!blocks) console.warn(`[FileService] Файл ${sideFileId} не похож на мету`)
      return blocks
    } catch (error) {
      console.warn(`[FileService] Полная мета ${sideFileId} не прочитана:`, error)
      return undefined
    }
  }
}
