import { logError } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import { SharedRuns } from '@/base/shared-runs'
import type { FolderLink, FolderRunTotals } from './links/folder-link'
import type { FolderLinkTable } from './links/folder-link-table'
import type { FolderSyncEngine } from './pass/folder-sync-engine'

export const FOLDER_SYNC_INTERVAL_MS = 60_000
export const FOLDER_SYNC_COALESCE_MS = 400

export interface FolderSyncSchedulerOptions {
  intervalMs?: number
  /** Events that follow each other faster than this cause a single pass. */
  coalesceMs?: number
  /** Whether the user is in the chat. A link of a chat that was left does not run. */
  isMember(chatId: string): Promise<boolean>
  /** Takes the lock that lets one pass at a time compare a folder with a chat, in all pages. */
  lockPass(link: Pick<FolderLink, 'chatId' | 'folderUri'>): Promise<() => void>
}

/** Decides when the linked folders are compared with their chats. */
export class FolderSyncScheduler {
  /** A change that is reported during a pass causes one more pass. */
  readonly #runs = new SharedRuns<void>((linkId) => this.#runAlone(linkId))
  readonly #recorded = new Listeners<[link: FolderLink, run: FolderRunTotals]>(
    '[FolderSync] A listener failed:',
  )
  readonly #pending = new Map<string, ReturnType<typeof setTimeout>>()
  #interval: ReturnType<typeof setInterval> | undefined

  constructor(
    private readonly engine: Pick<FolderSyncEngine, 'runOnce'>,
    private readonly links: Pick<FolderLinkTable, 'enabledLinks' | 'get' | 'markRun'>,
    private readonly options: FolderSyncSchedulerOptions,
  ) {}

  /** Calls back after each recorded pass. Returns a function that removes the listener. */
  onRun(listener: (link: FolderLink, run: FolderRunTotals) => void): () => void {
    return this.#recorded.add(listener)
  }

  start(): void {
    if (this.#interval) return
    void this.runAll()
    const { intervalMs = FOLDER_SYNC_INTERVAL_MS } = this.options
    this.#interval = setInterval(() => void this.runAll(), intervalMs)
  }

  stop(): void {
    clearInterval(this.#interval)
    this.#interval = undefined
    for (const timer of this.#pending.values()) clearTimeout(timer)
    this.#pending.clear()
  }

  scheduleForChat = (chatId: string): void => this.#schedule(chatId, () => this.runForChat(chatId))

  scheduleForFolder = (folderUri: string): void =>
    this.#schedule(`folder:${folderUri}`, () => this.runForFolder(folderUri))

  runAll = (): Promise<void> => this.#runWhere(() => true)

  runForChat = (chatId: string): Promise<void> => this.#runWhere((link) => link.chatId === chatId)

  runForFolder = (folderUri: string): Promise<void> =>
    this.#runWhere((link) => link.folderUri === folderUri)

  /** Runs one link. A pass that has begun already is followed by another. */
  run = ({ id }: Pick<FolderLink, 'id'>): Promise<void> => this.#runs.run(id)

  /** Links run side by side, so that one that waits for an absent member holds up no other. */
  async #runWhere(matches: (link: FolderLink) => boolean): Promise<void> {
    try {
      const links = await this.links.enabledLinks()
      await Promise.all(links.filter(matches).map(this.run))
    } catch (error) {
      console.error('[FolderSync] Не прочитать список связок:', error)
    }
  }

  async #runAlone(linkId: string): Promise<void> {
    let unlock: (() => void) | undefined
    try {
      const listed = await this.links.get(linkId)
      unlock = listed && (await this.options.lockPass(listed))
      const link = await this.links.get(linkId)
      if (link?.enabled && (await this.options.isMember(link.chatId))) await this.#pass(link)
    } catch (error) {
      console.error(`[FolderSync] Связка ${linkId} не обошлась:`, error)
    } finally {
      unlock?.()
    }
  }

  async #pass(link: FolderLink): Promise<void> {
    const run = await this.engine.runOnce(link)
    await this.links.markRun(link.id, new Date(), run)
    const { uploaded, downloaded, failed, blocked, skipped, dueAt } = run
    if (uploaded || downloaded || failed || blocked)
      console.log(
        `[FolderSync] ${link.folderLabel}: отправлено ${uploaded}, получено ${downloaded}, ` +
          `не вышло ${failed}, не записано ${blocked}, пропущено ${skipped}`,
      )
    if (dueAt) this.#schedule(`link:${link.id}`, () => this.run(link), dueAt - Date.now())
    this.#recorded.emit(link, run)
  }

  #schedule(
    key: string,
    run: () => Promise<void>,
    delayMs = this.options.coalesceMs ?? FOLDER_SYNC_COALESCE_MS,
  ): void {
    clearTimeout(this.#pending.get(key))
    const start = () => {
      this.#pending.delete(key)
      run().catch(logError('[FolderSync] A pass failed:'))
    }
    this.#pending.set(key, setTimeout(start, Math.max(0, delayMs)))
  }
}
