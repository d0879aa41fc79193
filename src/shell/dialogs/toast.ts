import { toastController, type ToastOptions } from '@ionic/vue'

/** Built, not yet shown: the caller presents it. Its message is plain text. */
export async function createToast(options: ToastOptions): Promise<HTMLIonToastElement> {
  const toast = await toastController.create({ position: 'top', ...options })
  const present = toast.present.bind(toast)
  // Another page may be on screen by the time the toast is.
  toast.present = () => {
    const header = toast.position === 'top' && !toast.positionAnchor && findVisibleHeader()
    if (header) toast.positionAnchor = header
    letEscapePass(toast)
    return present()
  }
  return toast
}

/** The kit takes a message for the topmost dialog, and Escape would never reach the one below. */
function letEscapePass(toast: HTMLIonToastElement): void {
  const over = new AbortController()
  const stepAside = ({ key }: KeyboardEvent): void => {
    if (key === 'Escape') toast.classList.add('overlay-hidden')
  }
  document.addEventListener('keydown', stepAside, { capture: true, signal: over.signal })
  void toast.onDidDismiss().then(() => over.abort())
}

/** Tells how something went. */
export const showToast = async (options: ToastOptions): Promise<void> =>
  (await createToast(options)).present()

/** The header of the page that is shown. */
export function findVisibleHeader(): HTMLElement | undefined {
  const headers = globalThis.document?.querySelectorAll<HTMLElement>(
    '.ion-page:not(.ion-page-hidden, .ion-page-invisible) ion-header',
  )
  return [...(headers ?? [])].findLast((header) => header.offsetParent && header.offsetHeight > 0)
}
