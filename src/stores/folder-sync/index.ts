import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { errorMessageOf, logError } from '@/base/errors'
import { plainCopy } from '@/base/plain-copy'
import type { CommandName, CommandParams, StopWatch } from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { nodeFacade } from '@/client/node/current-node'
import type { AllFilesAccess, PickedFolder } from '@/folder-sync/access/folder-access'
import { hasFolderAccess } from '@/folder-sync/access/has-folder-access'
import type { FolderSync } from '@/folder-sync/create'
import type { FolderLink, FolderLinkOptions, FolderSide } from '@/folder-sync/links/folder-link'
import { linkFromNode } from '@/folder-sync/node/link-from-node'
import type { NodeLinkOutcome } from '@/folder-sync/node/link-in-node'
import { RefusedError } from '@/locales/refusal-words'
import { liveQuery } from '@/storage/db/live-query'
import type { FolderDirection, FolderRules, FolderServeMode } from '@/storage/schema'

export { linkFromNode }

export type FolderLinkOutcome =
  | {
      kind: 'linked'
      where: 'page' | 'node'
      /** The page walks the folder, and could not send only what changed since a certain time. */
      termDropped?: true
      /** The page walks the folder, because this phone has no right to all files. */
      rightAbsent?: true
    }
  | { kind: 'cancelled' | 'busy' | 'existing_needs_since' }
  | Exclude<NodeLinkOutcome, { kind: 'linked' }>

type LinkCommand = 'folder.update' | 'folder.unlink' | 'folder.run'

/** The folders that are linked to chats, whether the page or the local node keeps them in step. */
export const useFolderSyncStore = defineStore('folderSync', () => {
  const sync = shallowRef<FolderSync>()
  const startupFailure = ref('')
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
        startupFailure.value = errorMessageOf(error) ?? String(error)
        throw error
      })
      .finally(() => (starting = undefined)))
  }

  async function start(): Promise<void> {
    startupFailure.value = ''
    const node = nodeFacade()
    // A locked node says what it offers once the user has unlocked it.
    if (node) await new Promise<void>((resolve) => node.onAnnounced(resolve))
    const { createPageFolderSync, moveLinksToNode } = await import('./page-folder-sync')
    const created = await createPageFolderSync()
    if (!created) return
    if (node?.supports('folders')) await moveLinksToNode(created, node)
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
    const node = nodeFacade()
    if (isNodeWatched.value || !node?.supports('folders')) return
    isNodeWatched.value = true
    const onFolders = ({ folders }: { folders: Parameters<typeof linkFromNode>[0][] }) => {
      nodeLinks.value = folders.map(linkFromNode)
      isNodeKnown.value = true
    }
    stopNodeWatch = node.watch('folders', {}, onFolders, { origin: 'auto' })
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

  // ── Making links ──

  /** Whether new links go to the local node. */
  const viaNode = (): boolean =>
    sync.value !== undefined && nodeFacade()?.supports('folders') === true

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

  /** Lets the user choose a folder and links it to the chat. */
  async function link(chatId: string, given: FolderLinkOptions): Promise<FolderLinkOutcome> {
    const current = sync.value
    if (!current) return { kind: 'refused', code: 'internal', message: 'синхронизация не поднята' }
    const options = plainCopy(given)
    return whileBusy<FolderLinkOutcome, FolderLinkOutcome>({ kind: 'busy' }, async () => {
      if (viaNode()) return linkThroughNode(current, chatId, options)
      const picked = await current.link(chatId, options)
      return afterPageLink(picked)
    })
  }

  async function linkThroughNode(
    current: FolderSync,
    chatId: string,
    options: FolderLinkOptions,
  ): Promise<FolderLinkOutcome> {
    const { sendExisting, sendSince, ...choices } = options
    if (sendExisting && sendSince === undefined) return { kind: 'existing_needs_since' }
    const { pickAndLinkFolder } = await import('@/folder-sync/node/link-in-node')
    const outcome = await pickAndLinkFolder({
      ...choices,
      ...(sendSince !== undefined && { sendSince }),
      chat: chatId,
      platform: current.platform,
      command: (...command) => nodeFacade()!.command(...command),
    })
    const pageOptions = { ...choices, sendExisting: sendSince === 0 }
    const termDropped = sendSince ? ({ termDropped: true } as const) : {}
    switch (outcome.kind) {
      case 'linked':
        return { kind: 'linked', where: 'node' }
      case 'no_path': {
        const picked = await current.linkPicked(chatId, outcome.picked, pageOptions)
        return afterPageLink(picked, termDropped)
      }
      case 'right_absent': {
        const picked = await current.link(chatId, pageOptions)
        return afterPageLink(picked, { ...termDropped, rightAbsent: true })
      }
      default:
        return outcome
    }
  }

  async function afterPageLink(
    picked: PickedFolder | undefined,
    notes: { termDropped?: true; rightAbsent?: true } = {},
  ): Promise<FolderLinkOutcome> {
    await refresh()
    return picked ? { kind: 'linked', where: 'page', ...notes } : { kind: 'cancelled' }
  }

  /** Has the node link a folder whose files it cannot send from where they lie. */
  async function linkAsCopy(
    chatId: string,
    { path, label }: { path: string; label: string },
    given: FolderLinkOptions,
  ): Promise<FolderLinkOutcome> {
    const node = nodeFacade()
    if (!node) return { kind: 'refused', code: 'unsupported', message: 'узла нет' }
    const { direction, rulesToChat, rulesToFolder, sendSince } = plainCopy(given)
    return whileBusy<FolderLinkOutcome, FolderLinkOutcome>({ kind: 'busy' }, async () => {
      const { linkFolderInNode } = await import('@/folder-sync/node/link-in-node')
      const outcome = await linkFolderInNode({
        chat: chatId,
        path,
        label,
        command: (...command) => node.command(...command),
        serveMode: 'copy',
        direction,
        ...(rulesToChat && { rulesToChat }),
        ...(rulesToFolder && { rulesToFolder }),
        ...(sendSince !== undefined && { sendSince }),
      })
      return outcome.kind === 'linked' ? { kind: 'linked', where: 'node' } : outcome
    })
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

  // ── Changing links ──

  const isInNode = (linkId: string): boolean => nodeLinks.value.some(({ id }) => id === linkId)

  async function tellNode<Name extends LinkCommand>(
    name: Name,
    params: CommandParams[Name & CommandName],
  ): Promise<void> {
    const node = nodeFacade()
    if (!node) throw new RefusedError({ code: 'unsupported', message: 'узла нет' })
    valueOrThrow(await node.command(name, params))
  }

  /** Applies a change in the local node if the node keeps the link, and in this page otherwise. */
  async function change(
    linkId: string,
    fields: Omit<CommandParams['folder.update'], 'link'>,
    changePageLink: (current: FolderSync) => Promise<void>,
  ): Promise<void> {
    if (isInNode(linkId)) return tellNode('folder.update', { link: linkId, ...fields })
    if (sync.value) await changePageLink(sync.value)
    await refresh()
  }

  async function unlink(linkId: string): Promise<void> {
    if (isInNode(linkId)) return tellNode('folder.unlink', { link: linkId })
    await sync.value?.unlink(linkId)
    await refresh()
  }

  const setEnabled = (linkId: string, enabled: boolean) =>
    change(linkId, { enabled }, (current) => current.setEnabled(linkId, enabled))

  const setDirection = (linkId: string, direction: FolderDirection) =>
    change(linkId, { direction }, (current) => current.setDirection(linkId, direction))

  const setServeMode = (linkId: string, serveMode: FolderServeMode) =>
    change(linkId, { serveMode }, (current) => current.setServeMode(linkId, serveMode))

  function setRules(linkId: string, side: FolderSide, given: FolderRules): Promise<void> {
    const rules = plainCopy(given)
    const fields = side === 'toChat' ? { rulesToChat: rules } : { rulesToFolder: rules }
    return change(linkId, fields, (current) => current.setRules(linkId, side, rules))
  }

  /** Lets runnable files into the folder, or not. Returns what holds now. */
  async function setAllowExecutables(linkId: string, allow: boolean): Promise<boolean> {
    const found = links.value.find(({ id }) => id === linkId)
    if (!sync.value || !found) return false
    const { platform } = sync.value
    const allows = (await platform.allowExecutables?.(found.folderUri, allow)) ?? allow
    await setRules(linkId, 'toFolder', { ...found.rulesToFolder, blockExecutables: !allows })
    return allows
  }

  /** Compares every linked folder with its chat now. */
  async function runNow(): Promise<void> {
    const current = sync.value
    if (!current) return
    await whileBusy(undefined, async () => {
      if (isNodeWatched.value) await tellNode('folder.run', {})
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
    link,
    linkAsCopy,
    relink,
    unlink,
    setEnabled,
    setDirection,
    setServeMode,
    setRules,
    setAllowExecutables,
    runNow,
    allFilesAccess,
    openAllFilesAccess,
  }
})
