import { nodeShell } from './node-shell'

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
