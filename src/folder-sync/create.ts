/*
 * Links device folders to chats and keeps the two in step while the page is open. Changes in a
 * watched folder, announced chat files and edits to a link all end up as requests to the
 * scheduler, which runs passes through the engine. Edits are stored in the link table first; the
 * watches and the next pass then work from what is stored. The set of watched folders is derived
 * anew from the enabled links whenever something may have changed it. Call `start` once the object
 * exists and `stop` when it is no longer needed.
 */
import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import { randomUuid } from '@/base/uuid'
import { VaultFileRepository } from '@/files/vault/vault-file-repository'
import { acquireTabLock } from '@/platform/tabs/tab-locks'
import type { ChatTables } from '@/storage/db/tables'
import type { FolderDirection, FolderRules, FolderServeMode } from '@/storage/schema'
import { folderAccess } from './access'
import type { FolderAccess, PickedFolder } from './access/folder-access'
import { probeServeInPlace } from './access/probe-serve-in-place'
import { FolderWatches } from './folder-watches'
import type { FolderLinkOptions, FolderSide } from './links/folder-link'
import { FolderItemIndex } from './links/folder-item-index'
import { FolderLinkTable } from './links/folder-link-table'
import { sameRules } from './links/rules'
import type { FolderCopy } from './pass/folder-pass'
import { FolderSyncEngine } from './pass/folder-sync-engine'
import type { FolderSyncDeps } from './ports'
import { FolderSyncScheduler, type FolderSyncSchedulerOptions } from './scheduler'

interface FileEvents {
  /** Reports the chat of each file that was announced. Returns a function that stops it. */
  onFileAdded(listener: (chatId: string) => void): () => void
}

export interface FolderSyncSetup extends Pick<
  FolderSyncSchedulerOptions,
  'intervalMs' | 'coalesceMs'
> {
  db: ChatTables
  deps: FolderSyncDeps
  access?: FolderAccess | undefined
  fileEvents?: FileEvents
}

/** Returns undefined if the app cannot reach folders here, as in a browser. */
export function createFolderSync(setup: FolderSyncSetup): FolderSync | undefined {
  // The device's own access is looked up only if none was given, since each lookup registers with
  // the shell again.
  const access = setup.access ?? folderAccess()
  return access && new FolderSync(setup, access)
}

/** The folders that the page itself keeps in step with chats. */
export class FolderSync {
  readonly links: FolderLinkTable
  readonly index: FolderItemIndex
  readonly service: FolderSyncScheduler
  readonly #watches: FolderWatches
  readonly #fileEvents: FileEvents | undefined
  /**
   * Set only while file events are subscribed to, which is how `start` knows whether to subscribe.
   */
  #stopFileEvents: (() => void) | undefined

  constructor(
    { db, deps, fileEvents, ...options }: FolderSyncSetup,
    readonly platform: FolderAccess,
  ) {
    this.links = new FolderLinkTable(db)
    this.index = new FolderItemIndex(db)
    // Asks for the standing at each use instead of keeping it, so that leaving a chat takes effect
    // without a new FolderSync.
    const isMember = async (chatId: string) => (await deps.standingIn(chatId)).isMember
    const engine = new FolderSyncEngine({
      adapter: platform.adapter,
      chat: deps,
      links: this.links,
      index: this.index,
      // A phone's shell collects the bytes of all folders under the bare name.
      lockWrites: () => acquireTabLock(`kiv-folder-writes:${db.name}`),
      onCopied: (copy) => new VaultFileRepository(db).put(vaultRowOf(copy)),
    })
    this.service = new FolderSyncScheduler(engine, this.links, {
      ...options,
      isMember,
      // The key leaves out the link's id, so two links between the same chat and folder share one
      // lock. Otherwise their passes could run side by side and both send the same new file.
      lockPass: ({ chatId, folderUri }) =>
        acquireTabLock(`kiv-folder-link:${db.name}:${chatId}:${folderUri}`),
    })
    // Lists the folders worth watching: those of enabled links whose chat the user still belongs
    // to. A folder appears twice if two such links share it.
    const runningFolders = async () => {
      const folders: string[] = []
      for (const { chatId, folderUri } of await this.links.enabledLinks())
        if (await isMember(chatId)) folders.push(folderUri)
      return folders
    }
    this.#watches = new FolderWatches(platform, runningFolders, (folderUri) => {
      this.service.scheduleForFolder(folderUri)
      // Its link may have gone with its chat.
      this.#updateWatches()
    })
    // A folder that was unplugged can be watched once it is back.
    this.service.onRun(() => this.#updateWatches())
    this.#fileEvents = fileEvents
  }

  async start(): Promise<void> {
    await this.refreshAccess()
    // `??=` keeps a second start from subscribing twice. The scheduler's method is passed on its
    // own, so it must not depend on being called as `service.scheduleForChat`.
    this.#stopFileEvents ??= this.#fileEvents?.onFileAdded(this.service.scheduleForChat)
    await this.#watches.update()
    this.service.start()
  }

  stop(): void {
    this.#stopFileEvents?.()
    // Cleared so that a later start subscribes again.
    this.#stopFileEvents = undefined
    this.service.stop()
  }

  /** Lets the user choose a folder and links it. Returns undefined if they cancel. */
  async link(chatId: string, options: FolderLinkOptions): Promise<PickedFolder | undefined> {
    const picked = await this.platform.pick()
    return picked && this.linkPicked(chatId, picked, options)
  }

  /** Resolves once the link is stored. Its first pass goes on. */
  async linkPicked(
    chatId: string,
    picked: PickedFolder,
    { sendExisting, direction, serveMode, rulesToChat, rulesToFolder }: FolderLinkOptions,
  ): Promise<PickedFolder> {
    const id = randomUuid()
    const { adapter } = this.platform
    // Seeding comes before the link is stored, because from then on a pass could pick the link up
    // and send the old files. The id is made beforehand for the same reason: the seeded entries
    // need it. If the listing fails, no link is left behind.
    if (!sendExisting) await this.index.seedExisting(id, await adapter.list(picked.uri))
    // A refusal does not prevent the link. It is stored with it, and left out of the row if there
    // is none.
    const serveRefusal = await probeServeInPlace(adapter, picked.uri)
    await this.links.add({
      id,
      chatId,
      folderUri: picked.uri,
      folderLabel: picked.label,
      direction,
      ...omitNullish({ serveMode, serveRefusal, rulesToChat, rulesToFolder }),
    })
    this.#linkChanged(id)
    return picked
  }

  /** Lets the user choose another folder for a link. Returns undefined if they cancel. */
  async relink(linkId: string): Promise<PickedFolder | undefined> {
    // Checked first, so that the user is not asked for a folder on behalf of a link that is gone.
    if (!(await this.links.get(linkId))) return undefined
    const picked = await this.platform.pick()
    if (!picked) return undefined
    await this.links.setFolder(linkId, picked.uri, picked.label)
    this.#linkChanged(linkId)
    return picked
  }

  async unlink(linkId: string): Promise<void> {
    const link = await this.links.get(linkId)
    if (!link) return
    await this.links.remove(linkId)
    // The watch ends before the permission is given up below, and the link must be removed by
    // then, or its folder would still count as in use.
    await this.#watches.update()
    const others = await this.links.all()
    // Any other link to this folder keeps the permission, even a disabled one or one of another
    // chat. A failed release is only logged, as the link itself is already gone.
    if (others.some(({ folderUri }) => folderUri === link.folderUri)) return
    await this.platform
      .forget(link.folderUri)
      .catch(logError('[FolderSync] Разрешение на папку не отозвано:'))
  }

  async setRules(linkId: string, side: FolderSide, rules: FolderRules | undefined): Promise<void> {
    // Read before the new rules are stored, because the old ones are needed for the comparison
    // below.
    const link = await this.links.get(linkId)
    if (!link) return
    await this.links.setRules(linkId, side, rules)
    // Only a real change to the rules for sending lifts the seeding. Saving the same rules again,
    // or changing those for the folder side, leaves the old files unsent.
    if (side === 'toChat' && !sameRules(link.rulesToChat, rules)) {
      const count = await this.index.forgetSeeded(linkId)
      if (count)
        console.log(
          `[FolderSync] ${link.folderLabel}: новые правила отбора отменяют «ничего из прошлого» — ` +
            `снято засеянных записей ${count}`,
        )
    }
    this.#linkChanged(linkId)
  }

  async setEnabled(linkId: string, enabled: boolean): Promise<void> {
    await this.links.setEnabled(linkId, enabled)
    // Needed when disabling too: if this was the folder's last running link, its watch has to end.
    this.#linkChanged(linkId)
  }

  async setDirection(linkId: string, direction: FolderDirection): Promise<void> {
    await this.links.setDirection(linkId, direction)
    this.#linkChanged(linkId)
  }

  async setServeMode(linkId: string, mode: FolderServeMode): Promise<void> {
    await this.links.setServeMode(linkId, mode)
    this.#linkChanged(linkId)
  }

  /** Marks the links whose folders the app may no longer use. */
  async refreshAccess(): Promise<void> {
    let granted: Set<string>
    try {
      granted = new Set(await this.platform.grantedFolders())
    } catch (error) {
      console.warn('[FolderSync] Список разрешённых папок не прочитан:', error)
      // Without the list nothing is known about the folders, so the marks stay as they are.
      // Treating a failed call as an empty list would mark every link as lost.
      return
    }
    // A missing mark counts as false, so a link with a granted folder and no mark causes no write.
    // The comparison works both ways and also clears the mark once a folder is granted again.
    for (const { id, folderUri, accessLost = false } of await this.links.all()) {
      const isLost = !granted.has(folderUri)
      if (isLost !== accessLost) await this.links.setAccessLost(id, isLost)
    }
  }

  /**
   * Waits for neither the watches nor the pass, so the public methods resolve as soon as the
   * change is stored.
   */
  #linkChanged(id: string): void {
    this.#updateWatches()
    void this.service.run({ id })
  }

  #updateWatches(): void {
    // Callers do not wait for this update, so a failure is logged here and cannot surface as an
    // unhandled rejection.
    this.#watches.update().catch(logError('[FolderSync] The watched folders were not updated:'))
  }
}

/** One row stands for all copies of the same content. */
const vaultRowOf = ({ hash, name, size, mtime, location, folder }: FolderCopy) => ({
  fileId: `папка:${hash}`,
  name,
  size,
  path: location,
  usedAt: Date.now(),
  hash,
  mtime,
  owner: 'user' as const,
  source: { via: 'folder' as const, locator: folder, name },
})
