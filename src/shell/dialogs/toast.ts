import type { ToastOptions } from '@ionic/vue'

/** Downloads Ionic's toasts, which the first screen does not need. */
export const loadToasts = () => import('./toast-overlay')

/**
 * Creates a toast without showing it; the caller calls `present()`. The message is plain text, and
 * `color` picks the icon beside it.
 */
export const createToast = async (options: ToastOptions): Promise<HTMLIonToastElement> =>
  (await loadToasts()).createToast(options)

/** Creates and shows a toast. */
export const showToast = async (options: ToastOptions): Promise<void> =>
  (await createToast(options)).present()

/** The time to read a character, so that a list of names can be read to its end. */
const READING_MS = 50

/** Shows how an action ended: a success for two seconds, a warning or failure for three or more. */
export function showOutcome(color: 'success' | 'warning' | 'danger', message: string): void {
  const duration = color === 'success' ? 2000 : Math.max(3000, message.length * READING_MS)
  void showToast({ message, color, duration })
}
