/*
 * Chooses how the user's own copies are checked, opened and shown: through the desktop's folder
 * bridge if there is one, else through the phone plugin. Each call then branches on the source's
 * `via`.
 */
import { mimeFromFileName } from '../describe/file-names'
import { type FolderBridge, folderBridge, vaultBridge } from '../shell/desktop'
import { type DeviceFilesPlugin, deviceFilesPlugin, toFileStat } from '../shell/phone'
import type { UserCopyAccess } from './types'

/** Returns this device's way to reach the user's copies, or undefined if it has none. */
export function fileReach(): UserCopyAccess | undefined {
  const folders = folderBridge()
  if (folders) return desktopFileReach(folders)
  const plugin = deviceFilesPlugin()
  return plugin && androidFileReach(plugin)
}

const desktopFileReach = (folders: FolderBridge): UserCopyAccess => ({
  async stat({ via, locator, name }) {
    // A failed check and an absent bridge both end as null, because `locate` reads undefined as
    // "cannot be checked" and would count the copy as intact.
    const stat = via === 'folder' ? folders.stat(locator, name) : vaultBridge()?.statSaved(name)
    return (await stat?.catch(() => null)) ?? null
  },
  open: async ({ via, locator, name }) =>
    via === 'folder' ? folders.openFile(locator, name) : vaultBridge()?.openSaved(name),
  reveal: async ({ via, locator, name }) =>
    via === 'folder' ? folders.reveal(locator, name) : vaultBridge()?.revealSaved(name),
})

/**
 * Without a `reveal` here, the vault's `reveal` falls back to opening the copy.
 */
export const androidFileReach = (plugin: DeviceFilesPlugin): UserCopyAccess => ({
  stat: async ({ via, locator }) =>
    via === 'downloads' ? toFileStat(await plugin.statSaved({ uri: locator })) : null,
  async open({ via, locator, name }) {
    if (via !== 'downloads') throw new Error('До этой копии на телефоне не дотянуться')
    await plugin.openSaved({ uri: locator, mime: mimeFromFileName(name) })
  },
})
