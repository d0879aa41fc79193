import { onTestFinished, vi } from 'vitest'
import type { Shell } from '@dev/shell/types'
import type { ShellBridge } from '@/platform/native/bridge'

/** Makes the current test run inside a stand-in shell, and closes the shell afterwards. */
export async function enterShell<Started extends Shell>(
  start: () => Promise<Started>,
): Promise<Started> {
  const shell = await start()
  const kivShell: ShellBridge = {
    platform: shell.platform,
    plugin: (name) => shell.plugins[name],
    fileUrl: (path) => `${shell.url}${encodeURIComponent(path)}`,
  }
  for (const [name, value] of Object.entries({ ...shell.globals, kivShell }))
    vi.stubGlobal(name, value)
  onTestFinished(async () => {
    vi.unstubAllGlobals()
    await shell.close()
  })
  return shell
}
