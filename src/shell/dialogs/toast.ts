import { toastController, type ToastOptions } from '@ionic/vue'

/** Built, not yet shown: the caller presents it. */
export const createToast = (options: ToastOptions): Promise<HTMLIonToastElement> =>
  toastController.create({ position: 'top', ...options })
