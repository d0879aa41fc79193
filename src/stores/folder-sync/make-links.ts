import type { Ref } from 'vue'
import { plainCopy } from '@/base/plain-copy'
import type { ContractClient } from '@/client/contract/types'
import type { PickedFolder } from '@/folder-sync/access/folder-access'
import type { FolderSync } from '@/folder-sync/create'
import type { FolderLinkOptions } from '@/folder-sync/links/folder-link'
import type { NodeLinkOutcome } from '@/folder-sync/node/link-in-node'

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

export interface LinkMakerDeps {
  contract: Pick<ContractClient, 'command'>
  sync: Readonly<Ref<FolderSync | undefined>>
  /** Whether new links go to the local node. */
  viaNode: () => boolean
  /** Runs a task, or returns the refusal if another one is running. */
  whileBusy: <Result, Refusal>(
    refusal: Refusal,
    task: () => Promise<Result>,
  ) => Promise<Result | Refusal>
  /** Reads the page's links again. */
  refresh: () => Promise<void>
}

/** Returns the operations that link a folder to a chat, in the local node or else in the page. */
export function createLinkMaker({ contract, sync, viaNode, whileBusy, refresh }: LinkMakerDeps) {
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
      command: (...command) => contract.command(...command),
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
    const { direction, rulesToChat, rulesToFolder, sendSince } = plainCopy(given)
    return whileBusy<FolderLinkOutcome, FolderLinkOutcome>({ kind: 'busy' }, async () => {
      const { linkFolderInNode } = await import('@/folder-sync/node/link-in-node')
      const outcome = await linkFolderInNode({
        chat: chatId,
        path,
        label,
        command: (...command) => contract.command(...command),
        serveMode: 'copy',
        direction,
        ...(rulesToChat && { rulesToChat }),
        ...(rulesToFolder && { rulesToFolder }),
        ...(sendSince !== undefined && { sendSince }),
      })
      return outcome.kind === 'linked' ? { kind: 'linked', where: 'node' } : outcome
    })
  }

  return { link, linkAsCopy }
}
