import { nativePlatform } from '@/platform/native/native-platform'
import { shellGlobal, shellPlugin } from '@/platform/native/plugins'
import type { NodeEndpoint } from './link/transport'

/** The global `kivNode` of the desktop shell, and the plugin "KivNode" of the phone. */
export interface NodeShell {
  endpoint(): Promise<NodeEndpoint>
  /** Returns the path of the node's log. */
  logPath?(): Promise<string>
  /** Shows the log in the file manager. */
  revealLog?(): Promise<boolean>
}

function nodeShell(): NodeShell | undefined {
  const desktop = shellGlobal<NodeShell>('kivNode', 'endpoint')
  const isPhone = nativePlatform.isIOS || nativePlatform.isAndroid
  return desktop ?? (isPhone ? shellPlugin<NodeShell>('KivNode') : undefined)
}

/** Asks the shell where the local node listens. A reason of "no-binary" means that there is none. */
export async function nodeEndpoint(): Promise<NodeEndpoint> {
  try {
    return (await nodeShell()?.endpoint()) ?? { reason: 'no-binary' }
  } catch {
    return { reason: 'crashed' }
  }
}

export async function nodeLogPath(): Promise<string | undefined> {
  try {
    return (await nodeShell()?.logPath?.()) || undefined
  } catch {
    return undefined
  }
}

export async function revealNodeLog(): Promise<boolean> {
  try {
    return (await nodeShell()?.revealLog?.()) ?? false
  } catch {
    return false
  }
}
