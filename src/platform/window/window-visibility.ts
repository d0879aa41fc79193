import { Listeners } from '@/base/listeners'
import { combineStops } from '@/base/combine-stops'
import type { WindowBridge } from '../native/bridge'
import { nativePlatform } from '../native/native-platform'
import { shellGlobal } from '../native/plugins'

/** The window visibility last reported by the desktop shell, or null if none was reported. */
let visible: boolean | null = null
let stopWatching: (() => void) | undefined
const listeners = new Listeners<[visible: boolean]>('[Окно] A visibility listener failed:')

const windowBridge = () => shellGlobal<WindowBridge>('kivWindow', 'visible')

export const hasWindowBridge = (): boolean => windowBridge() !== undefined
export const windowVisible = (): boolean | null => visible

/** Whether the app is visible and focused. */
export function personIsLooking(): boolean {
  if (nativePlatform.hasNativeNotifications) return nativePlatform.isActive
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

/**
 * Calls the listener when a native shell reports that the app is in front. That can come after the
 * page's own focus and visibility events, during which the user still counted as away.
 */
export function onBroughtToFront(listener: () => void): () => void {
  const onChange = (isInFront: boolean): void => {
    if (isInFront) listener()
  }
  return combineStops(nativePlatform.onAppStateChange(onChange), onWindowVisibility(onChange))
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
