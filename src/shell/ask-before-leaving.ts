import { nativePlatform } from '@/platform/native/native-platform'

/**
 * Makes the browser ask before it closes or reloads the page, for as long as something would be
 * lost with it. Returns a function that ends this.
 */
export function askBeforeLeaving(): () => void {
  // A native shell shows no such dialog: its window would just not close.
  if (nativePlatform.isNative) return () => {}
  const ask = (event: BeforeUnloadEvent): void => event.preventDefault()
  // `window` is undefined in Node.
  globalThis.window?.addEventListener('beforeunload', ask)
  return () => globalThis.window?.removeEventListener('beforeunload', ask)
}
