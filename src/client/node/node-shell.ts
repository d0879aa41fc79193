import { nativePlatform } from '@/platform/native/native-platform'
import { shellGlobal, shellPlugin } from '@/platform/native/plugins'
import type { NodeEndpoint } from './link/transport'

/** The global `kivNode` of the desktop shell, and the plugin "KivNode" of the phone. */
export interface NodeShell {
  /**
   * Returns the address of the node's WebSocket. The page also sends, fetches and plays files over
   * HTTP on the same port. So the shell's content policy must allow both schemes in `connect-src`,
   * and HTTP in `media-src`. That of a web server allows neither.
   */
  endpoint(): Promise<NodeEndpoint>
  /** Returns the path of the node's log. */
  logPath?(): Promise<string>
  /** Shows the log in the file manager. */
  revealLog?(): Promise<boolean>
  /** On a phone: whether the node also writes to the system's log, which others can read. */
  logMirror?(): Promise<{ on?: unknown }>
  /** Returns the choice that now holds. */
  setLogMirror?(choice: { on: boolean }): Promise<{ on?: unknown }>
}

export function nodeShell(): NodeShell | undefined {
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
