import { nativePlatform } from './native'

/** The desktop shell's window. */
interface WindowBridge {
  visible(): Promise<boolean>
  onVisibleChanged(listener: (visible: boolean) => void): () => void
  show(): Promise<boolean>
}

/** What the desktop shell last said of its window; null when there is none. */
let visible: boolean | null = null
let stopWatching: (() => void) | undefined
const listeners = new Set<(visible: boolean) => void>()

function windowBridge(): WindowBridge | undefined {
  const { kivWindow } = globalThis as { kivWindow?: WindowBridge }
  return typeof kivWindow?.visible === 'function' ? kivWindow : undefined
}

export const hasWindowBridge = (): boolean => windowBridge() !== undefined
export const windowVisible = (): boolean | null => visible

/** Whether somebody sits in front of the app. */
export function personIsLooking(): boolean {
  const { notifications } = nativePlatform
  if (notifications) return notifications.isActive()
  if (typeof document === 'undefined') return true
  return (visible ?? document.visibilityState === 'visible') && document.hasFocus()
}

/** Follows the desktop shell's window, once. */
export function watchWindowVisibility(): void {
  const bridge = windowBridge()
  if (!bridge || stopWatching) return
  stopWatching = bridge.onVisibleChanged(tell)
  // What the window tells meanwhile is newer than this answer.
  bridge.visible().then((now) => void (visible ??= now), noAnswer)
}

function tell(now: boolean): void {
  visible = now
  for (const listener of listeners) listener(now)
}

const noAnswer = (error: unknown): void =>
  console.warn('[Окно] Видимость окна не прочитана:', error)

export function onWindowVisibility(listener: (visible: boolean) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function resetWindowVisibility(): void {
  stopWatching?.()
  stopWatching = undefined
  visible = null
}

/** Brings the desktop shell's window to the front. False: there is none, or it stayed behind. */
export async function showWindow(): Promise<boolean> {
  try {
    return (await windowBridge()?.show()) ?? false
  } catch {
    return false
  }
}
