import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { logError } from '@/base/errors'
import type { StopWatch } from '@/client/contract/types'
import { whenAnnounced } from '@/client/contract/when-announced'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import type { AllFilesAccess } from '@/folder-sync/access/folder-access'
import { hasFolderAccess } from '@/folder-sync/access/has-folder-access'
import type { FolderSync } from '@/folder-sync/create'
import type { FolderLink } from '@/folder-sync/links/folder-link'
import { linkFromNode } from '@/folder-sync/node/link-from-node'
import { db } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'
import { chatContract } from '../chat/chat-contract'
import { createLinkChanger } from './change-links'
import { createLinkMaker } from './make-links'
import { folderSyncStorePorts } from './ports'

export type { FolderLinkOutcome } from './make-links'
export { linkFromNode }

/** The folders that are linked to chats, whether the page or the local node keeps them in step. */
export const useFolderSyncStore = defineStore('folderSync', () => {
  const contract = chatContract()
  const sync = shallowRef<FolderSync>()
  /** The error that kept folder sync from starting. */
  const startupFailure = shallowRef<unknown>()
  const busy = ref(false)
  const pageLinks = shallowRef<readonly FolderLink[]>([])
  const nodeLinks = shallowRef<readonly FolderLink[]>([])
  const isNodeWatched = ref(false)
  const isNodeKnown = ref(false)
  const links = computed(() => [...nodeLinks.value, ...pageLinks.value])
  let starting: Promise<void> | undefined
  let stopNodeWatch: StopWatch | undefined
  let linksQuery: { unsubscribe(): void } | undefined

  // ── Starting and stopping ──

  /**
   * Starts folder sync once files can be read. Does nothing in a browser, which cannot reach
   * folders, or if it has started already.
   */
  function initialize(): Promise<void> {
    if (sync.value || !hasFolderAccess()) return Promise.resolve()
    return (starting ??= start()
      .catch((error: unknown) => {
        startupFailure.value = error
        throw error
      })
      .finally(() => (starting = undefined)))
  }

  async function start(): Promise<void> {
    startupFailure.value = undefined
    await whenAnnounced(contract)
    const chats = await folderSyncStorePorts.get().loadChats()
    const { createFolderSync } = await import('@/folder-sync/create')
    const created = createFolderSync({ db, ...chats })
    if (!created) return
    if (contract.supports('folders')) {
      const { moveLinksToNode } = await import('./move-links')
      await moveLinksToNode(created, chats.deps, contract)
    }
    pageLinks.value = await created.links.all()
    // Passes and other tabs change the links too.
    linksQuery = liveQuery(() => created.links.all()).subscribe({
      next: (rows) => (pageLinks.value = rows),
      error: logError('[Папки] список связок не перечитан: остаётся прежний'),
    })
    sync.value = created
    watchNode()
    await created.start()
    await refresh()
  }

  function watchNode(): void {
    if (isNodeWatched.value || !contract.supports('folders')) return
    isNodeWatched.value = true
    const onFolders = ({ folders }: { folders: Parameters<typeof linkFromNode>[0][] }) => {
      nodeLinks.value = folders.map(linkFromNode)
      isNodeKnown.value = true
    }
    stopNodeWatch = contract.watch('folders', {}, onFolders, { origin: 'auto' })
  }

  function stop(): void {
    sync.value?.stop()
    linksQuery?.unsubscribe()
    stopNodeWatch?.()
    stopNodeWatch = undefined
    isNodeWatched.value = false
    isNodeKnown.value = false
    nodeLinks.value = []
  }

  async function refresh(): Promise<void> {
    try {
      if (sync.value) pageLinks.value = await sync.value.links.all()
    } catch (error) {
      console.warn('[Папки] список связок не перечитан: остаётся прежний', error)
    }
  }

  async function refreshAccess(): Promise<void> {
    await sync.value?.refreshAccess()
    await refresh()
  }

  // ── Links ──

  /** Whether new links go to the local node. */
  const viaNode = (): boolean => sync.value !== undefined && contract.supports('folders')

  const isInNode = (linkId: string): boolean => nodeLinks.value.some(({ id }) => id === linkId)

  async function whileBusy<Result, Refusal>(
    refusal: Refusal,
    task: () => Promise<Result>,
  ): Promise<Result | Refusal> {
    if (busy.value) return refusal
    busy.value = true
    try {
      return await task()
    } finally {
      busy.value = false
    }
  }

  /** Lets the user choose a link's folder again. Returns whether they did. */
  async function relink(linkId: string): Promise<boolean> {
    const current = sync.value
    if (!current || busy.value) return false
    if (isInNode(linkId)) {
      await openAllFilesAccess()
      return true
    }
    return whileBusy(false, async () => {
      const picked = await current.relink(linkId)
      await refresh()
      return picked !== undefined
    })
  }

  /** Compares every linked folder with its chat now. */
  async function runNow(): Promise<void> {
    const current = sync.value
    if (!current) return
    await whileBusy(undefined, async () => {
      if (isNodeWatched.value) valueOrThrow(await contract.command('folder.run', {}))
      await current.service.runAll()
      await refresh()
    })
  }

  // ── The phone's right to all files ──

  const allFilesAccess = async (): Promise<AllFilesAccess | undefined> =>
    sync.value?.platform.allFilesAccess?.()

  /** Opens the system's screen for that right. */
  async function openAllFilesAccess(): Promise<void> {
    const platform = sync.value?.platform
    if (!platform?.openAllFilesAccess)
      throw new Error('выдача доступа ко всем файлам на этой площадке не предусмотрена')
    await platform.openAllFilesAccess()
  }

  return {
    available: computed(() => sync.value !== undefined),
    /** Why folder sync did not start. Empty if it did. */
    startupFailure,
    /** The links that the node keeps come first. */
    links,
    /** False while the node has not listed its links yet. */
    linksKnown: computed(() => !isNodeWatched.value || isNodeKnown.value),
    /** Whether a folder is being linked, or all folders are being compared on request. */
    busy: computed(() => busy.value),
    initialize,
    stop,
    refresh,
    refreshAccess,
    forChat: (chatId: string): FolderLink[] => links.value.filter((each) => each.chatId === chatId),
    viaNode,
    ...createLinkMaker({ contract, sync, viaNode, whileBusy, refresh }),
    ...createLinkChanger({ contract, sync, links, isInNode, refresh }),
    relink,
    runNow,
    allFilesAccess,
    openAllFilesAccess,
  }
})
