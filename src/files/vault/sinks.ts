import {
  setCanInstallPackages,
  setCanOpenFilesOutward,
  setCanRevealFiles,
} from '@/platform/native/file-capabilities'
import { getShellBridge } from '@/platform/native/plugins'
import { mimeFromFileName } from '../describe/file-names'
import { type VaultBridge, vaultBridge } from '../shell/desktop'
import { type DeviceFilesPlugin, deviceFilesPlugin, toFileStat } from '../shell/phone'
import { fileReach } from './reach'
import { phoneStaging, stageBlob } from './stage-blob'
import type { FileSink } from './types'

/** Returns this device's sink, or undefined in a browser. */
export function deviceFileSink(): FileSink | undefined {
  const bridge = vaultBridge()
  if (bridge) return desktopFileSink(bridge)
  const plugin = deviceFilesPlugin()
  return plugin && nativeFileSink(plugin)
}

export const hasDeviceSink = (): boolean => deviceFileSink() !== undefined
export const probeCanOpen = (): boolean => Boolean(deviceFileSink()?.open)
export const probeCanReveal = (): boolean => Boolean(deviceFileSink()?.reveal)
export const probeCanInstall = (): boolean =>
  Boolean(deviceFileSink()?.save && fileReach()) && getShellBridge()?.platform === 'android'

/** Tells the screens what they can offer for a file. Without this they treat a shell as a browser. */
export function publishFileCapabilities(): void {
  setCanOpenFilesOutward(probeCanOpen())
  setCanRevealFiles(probeCanReveal())
  setCanInstallPackages(probeCanInstall())
}

export const desktopFileSink = (bridge: VaultBridge): FileSink => ({
  write: async (fileId, name, content) =>
    bridge.write(fileId, name, new Uint8Array(await content.arrayBuffer())),
  ...(bridge.assemble && { assemble: bridge.assemble.bind(bridge) }),
  stat: (path) => bridge.stat(path),
  save: (path, name) => bridge.save(path, name),
  open: (path) => bridge.open(path),
  reveal: (path) => bridge.reveal(path),
  remove: (path) => bridge.remove(path),
})

/**
 * Stores file copies through the native plugin. A copy's `path` is the name it was first written
 * under. That can differ from `name` when an existing copy of the same content is reused.
 */
export const nativeFileSink = (plugin: DeviceFilesPlugin): FileSink => ({
  exclusively: (task) => phoneStaging.run(task),
  async write(_fileId, name, content) {
    await stageBlob(plugin, name, content)
    return name
  },
  stat: async (path) => toFileStat(await plugin.stat({ name: path })),
  share: (path, name) => plugin.shareFile({ name: path, mime: mimeFromFileName(name) }),
  async save(path, name) {
    const mime = mimeFromFileName(name)
    const { uri, ...saved } = await plugin.saveToDownloads({ name: path, mime, keep: true })
    return { ...saved, name: saved.name ?? path, locator: uri }
  },
  remove: (path) => plugin.discard({ name: path }),
})
