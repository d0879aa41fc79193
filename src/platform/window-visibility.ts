import { Listeners } from '@/base/listeners'
import { nativePlatform } from './native'

/** The window API exposed by the desktop shell. */
interface WindowBridge {
  visible(): Promise<boolean>
  onVisibleChanged(listener: (visible: boolean) => void): () => void
  show(): Promise<boolean>
}

/** The window visibility last reported by the desktop shell, or null if none was reported. */
let visible: boolean | null = null
let stopWatching: (() => void) | undefined
const listeners = new Listeners<[visible: boolean]>('[Окно] A visibility listener failed:')

function windowBridge(): WindowBridge | undefined {
  const { kivWindow } = globalThis as { kivWindow?: WindowBridge }
  return typeof kivWindow?.visible === 'function' ? kivWindow : undefined
}

export const hasWindowBridge = (): boolean => windowBridge() !== undefined
export const windowVisible = (): boolean | null => visible

/** Whether the app is visible and focused. */
export function personIsLooking(): boolean {
  const { notifications } = nativePlatform
  if (notifications) return notifications.isActive()
  if (typeof document === 'undefined') return true
  return (visible ?? document.visibilityState === 'visible') && document.hasFocus()
}

/** Starts tracking the visibility of the desktop shell's window. Repeated calls do nothing. */
export function watchWindowVisibility(): void {
  const bridge = windowBridge()
  if (!bridge || stopWatching) return
  stopWatching = bridge.onVisibleChanged(setVisible)
  // A change event received in the meantime is newer than this result, so do not overwrite it.
  bridge.visible().then((now) => void (visible ??= now), noAnswer)
}

function setVisible(now: boolean): void {
  visible = now
  listeners.emit(now)
}

const noAnswer = (error: unknown): void =>
  console.warn('[Окно] Видимость окна не прочитана:', error)

export function onWindowVisibility(listener: (visible: boolean) => void): () => void {
  return listeners.add(listener)
}

export function resetWindowVisibility(): void {
  stopWatching?.()
  stopWatching = undefined
  visible = null
}

/** Brings the desktop shell's window to the front. Returns false if there is none or it failed. */
export async function showWindow(): Promise<boolean> {
  try {
    return (await windowBridge()?.show()) ?? false
  } catch {
    return false
  }
}
