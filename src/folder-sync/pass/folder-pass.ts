import { sameRules } from '../links/rules'
import type { FolderAdapter, FolderEntry, FolderLocation } from '../access/folder-access'
import type { FolderLink, FolderPassResult, FolderSide } from '../links/folder-link'
import type { FolderItemIndex, SyncedItem, SyncedItems } from '../links/folder-item-index'
import { type FolderLinkTable, noTotals } from '../links/folder-link-table'
import type { ChatFileEntry, FolderSyncDeps } from '../ports'
import { ChatFiles } from './chat-files'
import { FolderTree } from './folder-tree'

export const MAX_RUN_REJECTIONS = 20

/** A file that was written into a folder, for the list of copies on this device. */
export interface FolderCopy extends FolderLocation {
  /** As announced. */
  hash: string
  /** The path inside the folder. */
  name: string
  folder: string
}

export interface FolderPassDeps {
  adapter: FolderAdapter
  chat: FolderSyncDeps
  links: Pick<FolderLinkTable, 'get' | 'setHadFiles'>
  index: Pick<FolderItemIndex, 'itemsOf' | 'remember'>
  /** Takes the lock that lets one page at a time write into folders. */
  lockWrites(): Promise<() => void>
  onCopied?(copy: FolderCopy): Promise<void>
}

/** One pass over one link. What both directions need is read once. */
export class FolderPass {
  readonly result: FolderPassResult = noTotals()
  readonly now = Date.now()
  #listing: Promise<FolderEntry[]> | undefined
  #files: Promise<ChatFiles> | undefined
  #tree: Promise<FolderTree | undefined> | undefined

  private constructor(
    readonly deps: FolderPassDeps,
    readonly link: FolderLink,
    readonly items: SyncedItems,
  ) {}

  static async begin(deps: FolderPassDeps, link: FolderLink): Promise<FolderPass> {
    return new FolderPass(deps, link, await deps.index.itemsOf(link.id))
  }

  listing = (): Promise<FolderEntry[]> => (this.#listing ??= this.#list())

  chatFiles = (): Promise<ChatFiles> =>
    (this.#files ??= this.deps.chat
      .getChatFiles(this.link.chatId)
      .then((files: ChatFileEntry[]) => new ChatFiles(files)))

  /** Returns the folder tree that the chat's members share, or undefined if it cannot be read. */
  tree = (): Promise<FolderTree | undefined> => (this.#tree ??= this.#loadPaths())

  /** Whether the link may still go on like this. Ask before each file: a pass can take hours. */
  async mayTakeNext(side: FolderSide): Promise<boolean> {
    const { link, deps } = this
    const { isMember, mayPost } = await deps.chat.standingIn(link.chatId)
    if (!isMember || (side === 'toChat' && !mayPost)) return false
    const row = await deps.links.get(link.id)
    return Boolean(
      row?.enabled &&
      row.folderUri === link.folderUri &&
      row.direction === link.direction &&
      row.serveMode === link.serveMode &&
      sameRules(row.rulesToChat, link.rulesToChat) &&
      sameRules(row.rulesToFolder, link.rulesToFolder),
    )
  }

  async remember(item: SyncedItem): Promise<void> {
    await this.deps.index.remember(this.link.id, item)
    this.items.add(item)
  }

  noteRejection(name: string, reason: string, side: FolderSide): void {
    const { rejections } = this.result
    if (rejections.length < MAX_RUN_REJECTIONS)
      rejections.push({ name, reason, side, at: this.now })
  }

  /** Asks for another pass at that time. */
  waitUntil(time: number): void {
    this.result.dueAt = Math.min(time, this.result.dueAt ?? Infinity)
  }

  async #list(): Promise<FolderEntry[]> {
    const { link, deps } = this
    const entries = await deps.adapter.list(link.folderUri)
    const hadFiles = entries.length > 1
    if (entries.length && hadFiles !== Boolean(link.hadFiles))
      await deps.links.setHadFiles(link.id, hadFiles)
    return entries
  }

  async #loadPaths(): Promise<FolderTree | undefined> {
    try {
      return new FolderTree(await this.deps.chat.folderPaths.paths(this.link.chatId))
    } catch (error) {
      console.warn('[FolderSync] Папка чата не прочитана:', error)
      return undefined
    }
  }
}
