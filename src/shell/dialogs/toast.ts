import { toastController, type ToastOptions } from '@ionic/vue'

/** Creates a toast without showing it; the caller calls `present()`. The message is plain text. */
export async function createToast(options: ToastOptions): Promise<HTMLIonToastElement> {
  const toast = await toastController.create({ position: 'top', ...options })
  const present = toast.present.bind(toast)
  // Find the anchor at presentation time, because the visible page may have changed by then.
  toast.present = () => {
    const header = toast.position === 'top' && !toast.positionAnchor && findVisibleHeader()
    if (header) toast.positionAnchor = header
    letEscapePass(toast)
    return present()
  }
  return toast
}

/**
 * Lets Escape reach a dialog below the toast. Ionic would treat the toast as the topmost overlay.
 */
function letEscapePass(toast: HTMLIonToastElement): void {
  const over = new AbortController()
  const stepAside = ({ key }: KeyboardEvent): void => {
    if (key === 'Escape') toast.classList.add('overlay-hidden')
  }
  document.addEventListener('keydown', stepAside, { capture: true, signal: over.signal })
  void toast.onDidDismiss().then(() => over.abort())
}

/** Creates and shows a toast. */
export const showToast = async (options: ToastOptions): Promise<void> =>
  (await createToast(options)).present()

/** Returns the header of the currently visible page. */
export function findVisibleHeader(): HTMLElement | undefined {
  const headers = globalThis.document?.querySelectorAll<HTMLElement>(
    '.ion-page:not(.ion-page-hidden, .ion-page-invisible) ion-header',
  )
  return [...(headers ?? [])].findLast((header) => header.offsetParent && header.offsetHeight > 0)
}
