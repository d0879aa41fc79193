import type { KeyboardPlugin } from '../native/bridge'
import { nativePlatform } from '../native/native-platform'
import { shellPlugin } from '../native/plugins'

/** Makes the page behave like an app. Call it once, before the first screen. */
export function prepareWindow(): void {
  // Safari zooms with two fingers although the page forbids it.
  for (const gesture of ['gesturestart', 'gesturechange', 'gestureend'])
    document.addEventListener(gesture, (event) => event.preventDefault(), { passive: false })
  if (!nativePlatform.isNative) return
  document.body.classList.add('native-app')
  setKeyboardStyle('dark')
}

/** Sets the colours of an iPhone's keyboard. Other keyboards follow their system. */
export function setKeyboardStyle(base: 'dark' | 'light'): void {
  if (!nativePlatform.isIOS) return
  const style = base === 'light' ? 'LIGHT' : 'DARK'
  void shellPlugin<KeyboardPlugin>('Keyboard')
    ?.setStyle({ style })
    .catch(() => {})
}
