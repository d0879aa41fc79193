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
  /** On a phone: whether the node also writes to the system's log, which others can read. */
  logMirror?(): Promise<{ on?: unknown }>
  /** Returns the choice that now holds. */
  setLogMirror?(choice: { on: boolean }): Promise<{ on?: unknown }>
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

/** Whether the node also writes to the phone's system log. Undefined if the shell cannot tell. */
export async function readLogMirror(): Promise<boolean | undefined> {
  try {
    const answer = await nodeShell()?.logMirror?.()
    return answer && answer.on === true
  } catch (error) {
    console.warn('[nodeLogMirror] состояние не спрошено:', error)
    return undefined
  }
}

/** Resolves to false if the shell did not take the choice over. */
export async function saveLogMirror(on: boolean): Promise<boolean> {
  try {
    return (await nodeShell()?.setLogMirror?.({ on }))?.on === on
  } catch (error) {
    console.warn('[nodeLogMirror] выбор не сохранён:', error)
    return false
  }
}
