import type { BrowserContext } from 'playwright'
import type { ShellFolders } from '../../shell/folders'
import { createDesktopFolders } from '../../shell/desktop-folders'
import { installShell } from '../../shell/install'
import type { Shell } from '../../shell/types'

/** Lets the node's engine reach the folders that a stand-in shell gives to the user's page. */
export async function giveFolders(
  engine: BrowserContext,
  shell: Shell & { folders: ShellFolders },
): Promise<void> {
  const folderSync = createDesktopFolders(shell.folders, {
    handOver: async () => {},
    allowsExecutables: () => true,
  })
  const own = { globals: { folderSync }, plugins: {}, onPageStart() {} }
  await installShell(engine, { ...shell, ...own })
  // The engine must not take itself for the app in that shell: its invite links would differ.
  await engine.addInitScript(() => Reflect.deleteProperty(globalThis, 'kivShell'))
}
