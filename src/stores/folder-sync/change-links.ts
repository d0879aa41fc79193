/*
 * Builds the operations that change or remove a folder link and sends each one to wherever the
 * link is kept. A link in the node is changed by a command, and a refusal of it rejects the
 * promise. A link of the page is changed by the running folder sync, after which the page's links
 * are read again. The setters share one function for this choice, while unlinking makes the same
 * choice itself.
 */
import type { Ref } from 'vue'
import { plainCopy } from '@/base/plain-copy'
import type { CommandParams, ContractClient } from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import type { FolderSync } from '@/folder-sync/create'
import type { FolderLink, FolderSide } from '@/folder-sync/links/folder-link'
import type { FolderDirection, FolderRules, FolderServeMode } from '@/storage/schema'

type LinkCommand = 'folder.update' | 'folder.unlink'

export interface LinkChangerDeps {
  contract: Pick<ContractClient, 'command'>
  sync: Readonly<Ref<FolderSync | undefined>>
  links: Readonly<Ref<readonly FolderLink[]>>
  isInNode: (linkId: string) => boolean
  /** Reads the page's links again. */
  refresh: () => Promise<void>
}

/** Returns the operations that change or remove a link, wherever it is kept. */
export function createLinkChanger({ contract, sync, links, isInNode, refresh }: LinkChangerDeps) {
  async function tellNode<Name extends LinkCommand>(
    name: Name,
    params: CommandParams[Name],
  ): Promise<void> {
    valueOrThrow(await contract.command(name, params))
  }

  /** Applies a change in the local node if the node keeps the link, and in this page otherwise. */
  async function change(
    linkId: string,
    fields: Omit<CommandParams['folder.update'], 'link'>,
    changePageLink: (current: FolderSync) => Promise<void>,
  ): Promise<void> {
    // Returns without a refresh, which reads the page's links only. The node's links reach the
    // store through its watch on the node's list.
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
    // The command has a separate field for each side, whereas the page's folder sync takes the
    // side as an argument. The other side's rules are left out of the command.
    const fields = side === 'toChat' ? { rulesToChat: rules } : { rulesToFolder: rules }
    return change(linkId, fields, (current) => current.setRules(linkId, side, rules))
  }

  /** Lets runnable files into the folder, or not. Returns what holds now. */
  async function setAllowExecutables(linkId: string, allow: boolean): Promise<boolean> {
    const found = links.value.find(({ id }) => id === linkId)
    // Nothing has been changed in this case: folder sync is not running, or the link is not
    // listed.
    if (!sync.value || !found) return false
    const { platform } = sync.value
    // The platform's answer outranks the wish. If it answers false to `allow = true`, the rule is
    // stored as `blockExecutables: true` and false is returned. The wish holds where the platform
    // has no such method or answers nothing.
    const allows = (await platform.allowExecutables?.(found.folderUri, allow)) ?? allow
    await setRules(linkId, 'toFolder', { ...found.rulesToFolder, blockExecutables: !allows })
    return allows
  }

  return {
    unlink,
    setEnabled,
    setDirection,
    setServeMode,
    setRules,
    setAllowExecutables,
  }
}
