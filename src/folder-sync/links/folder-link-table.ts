/*
 * Stores linked folders in `folderSyncLinks` and turns the rows into links for screens and passes.
 * Reads leave out rows with `movedToNode`, so a link handed to the node disappears from the
 * results here while its row stays. Simple changes go through one shared update, whereas `remove`
 * and `markRun` need transactions, because they span two tables or build on stored values.
 */
import { omitNullish } from '@/base/values'
import type { ChatTables } from '@/storage/db/tables'
import type {
  FolderCounts,
  FolderDirection,
  FolderLinkRow,
  FolderRules,
  FolderServeMode,
} from '@/storage/schema'
import type { FolderLink, FolderRunTotals, FolderSide } from './folder-link'
import { mergeRejections } from './rejections'

/**
 * Spread beneath stored totals, so that a counter missing from a row counts as 0 and does not turn
 * the sum into NaN.
 */
const NO_COUNTS: FolderCounts = { uploaded: 0, downloaded: 0, failed: 0, blocked: 0, skipped: 0 }

/**
 * Makes a new `rejections` array on each call, so that one pass cannot fill the list of another.
 */
export const noTotals = (): FolderRunTotals => ({ ...NO_COUNTS, rejections: [] })

/** The linked folders that the page itself looks after. */
export class FolderLinkTable {
  constructor(
    private readonly db: Pick<ChatTables, 'folderSyncLinks' | 'folderSyncItems' | 'transaction'>,
  ) {}

  async all(): Promise<FolderLink[]> {
    return (await this.db.folderSyncLinks.toArray()).filter(isKeptByPage).map(folderLinkOf)
  }

  async forChat(chatId: string): Promise<FolderLink[]> {
    const rows = await this.db.folderSyncLinks.where({ chatId }).toArray()
    return rows.filter(isKeptByPage).map(folderLinkOf)
  }

  async enabledLinks(): Promise<FolderLink[]> {
    return (await this.all()).filter(({ enabled }) => enabled)
  }

  async get(id: string): Promise<FolderLink | undefined> {
    const row = await this.db.folderSyncLinks.get(id)
    return row && isKeptByPage(row) ? folderLinkOf(row) : undefined
  }

  /** Returns the links that a local node would take over. */
  waitingForNode = (): Promise<FolderLink[]> => this.all()

  markMovedToNode = (id: string, movedToNode: string) => this.#update(id, { movedToNode })

  /**
   * Rejects if the id is taken, since `add`, unlike `put`, does not overwrite a row.
   */
  async add(row: Omit<FolderLinkRow, 'enabled' | 'createdAt'>): Promise<void> {
    await this.db.folderSyncLinks.add({ ...row, enabled: true, createdAt: new Date() })
  }

  setEnabled = (id: string, enabled: boolean) => this.#update(id, { enabled })
  setAccessLost = (id: string, accessLost: boolean) => this.#update(id, { accessLost })
  setDirection = (id: string, direction: FolderDirection) => this.#update(id, { direction })
  setServeMode = (id: string, serveMode: FolderServeMode) => this.#update(id, { serveMode })
  setHadFiles = (id: string, hadFiles: boolean) => this.#update(id, { hadFiles })

  /**
   * Both marks describe the former folder, so they are cleared along with the change.
   */
  setFolder = (id: string, folderUri: string, folderLabel: string) =>
    this.#update(id, { folderUri, folderLabel, accessLost: undefined, hadFiles: undefined })

  /**
   * The kept rejections were judged by the old rules. New rules for one side empty the list for
   * both.
   */
  setRules = (id: string, side: FolderSide, rules: FolderRules | undefined) =>
    this.#update(id, {
      [side === 'toChat' ? 'rulesToChat' : 'rulesToFolder']: rules,
      recentRejections: [],
    })

  /** Removes the link and everything that was remembered for it. */
  async remove(id: string): Promise<void> {
    const { folderSyncLinks, folderSyncItems } = this.db
    // A `remember` running at the same time comes either before this transaction, and its row is
    // deleted too, or after it, and finds no link to write for.
    await this.db.transaction('rw', folderSyncLinks, folderSyncItems, async () => {
      await folderSyncLinks.delete(id)
      await folderSyncItems.where({ linkId: id }).delete()
    })
  }

  /** Adds the result of one pass. */
  async markRun(id: string, at: Date, run: FolderRunTotals): Promise<void> {
    const { folderSyncLinks } = this.db
    // Reading and writing in one transaction keeps two passes that end together from adding to the
    // same old totals, which would lose one of them.
    await this.db.transaction('rw', folderSyncLinks, async () => {
      const row = await folderSyncLinks.get(id)
      // The link may have been removed during the pass, and its result is then dropped.
      if (!row) return
      await folderSyncLinks.update(id, {
        lastRunAt: at,
        totals: addCounts({ ...NO_COUNTS, ...row.totals }, run),
        recentRejections: mergeRejections(row.recentRejections, run.rejections),
      })
    })
  }

  /**
   * An id without a row changes nothing, and the caller does not learn of it.
   */
  async #update(id: string, changes: Partial<Record<keyof FolderLinkRow, unknown>>): Promise<void> {
    await this.db.folderSyncLinks.update(id, changes)
  }
}

const isKeptByPage = ({ movedToNode }: FolderLinkRow): boolean => !movedToNode

/**
 * Stored totals hold counters only, so `rejections` is empty here. The kept ones are in
 * `recentRejections`.
 */
const folderLinkOf = ({ totals, ...row }: FolderLinkRow): FolderLink => ({
  ...row,
  ...omitNullish({ totals: totals && { ...NO_COUNTS, ...totals, rejections: [] } }),
})

const addCounts = (a: FolderCounts, b: FolderCounts): FolderCounts => ({
  uploaded: a.uploaded + b.uploaded,
  downloaded: a.downloaded + b.downloaded,
  failed: a.failed + b.failed,
  blocked: a.blocked + b.blocked,
  skipped: a.skipped + b.skipped,
})
