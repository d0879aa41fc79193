// Imported from the core package, because everything that @ionic/vue exports is in the first load.
import { createAnimation, toastController, type ToastOptions } from '@ionic/core/components'
import { defineCustomElement } from '@ionic/core/components/ion-toast.js'
import { alertCircle, checkmarkCircle, warning } from 'ionicons/icons'
import { translate } from '@/locales'
import { isStaleChunkMessage } from '../stale-chunks'

defineCustomElement()

const ICONS = new Map([
  ['success', checkmarkCircle],
  ['warning', warning],
  ['danger', alertCircle],
])

/** The distance from a toast to the header above it and to the sides of its pane. */
const GAP_PX = 10

/**
 * Creates a toast without showing it; the caller calls `present()`. The message is plain text, and
 * `color` picks the icon beside it.
 */
export async function createToast({
  color = '',
  ...options
}: ToastOptions): Promise<HTMLIonToastElement> {
  if (typeof options.message === 'string' && isStaleChunkMessage(options.message))
    return createToast({ ...options, color: 'medium', message: translate('update.stale_chunk') })
  const icon = ICONS.get(color)
  const toast = await toastController.create({
    position: 'top',
    enterAnimation: (element, offsets) => {
      // Only now are the toasts on the screen that were presented just before.
      const end = options.position === 'bottom' ? -innerHeight : endOfShownToasts(element)
      element.style.setProperty('--kiv-toast-min-top', `${end}px`)
      return fadeIn(element, offsets)
    },
    leaveAnimation: (element, offsets) => fadeIn(element, offsets).direction('reverse'),
    ...(icon && { icon }),
    ...options,
  })
  if (icon) toast.style.setProperty('--kiv-toast-mark', `var(--kiv-${color})`)
  const present = toast.present.bind(toast)
  // Place it at presentation time, because the visible page may have changed by then.
  toast.present = () => {
    place(toast)
    letEscapePass(toast)
    return present()
  }
  return toast
}

/**
 * Centres a toast over the main pane or the media viewer, below its header. With a dialog open it
 * stays above that.
 */
function place(toast: HTMLIonToastElement): void {
  if (document.querySelector('ion-modal.show-modal:not(.overlay-hidden, [data-closing])')) return
  const viewerHeader = document.querySelector<HTMLElement>('.lightbox-header')
  const header = viewerHeader ?? findVisibleHeader()
  if (header && toast.position === 'top') toast.positionAnchor ??= header
  if (viewerHeader) return
  const pane = [...document.querySelectorAll('main')].findLast(({ offsetWidth }) => offsetWidth)
  if (!pane) return
  // The pane may still change, as when the chat list appears after joining a first chat, or a notice
  // in the header.
  const observer = new ResizeObserver(() => {
    toast.style.setProperty('--start', `${pane.getBoundingClientRect().left + GAP_PX}px`)
    if (header?.offsetHeight && toast.positionAnchor === header)
      toast.style.setProperty(
        '--kiv-toast-top',
        `${header.getBoundingClientRect().bottom + GAP_PX}px`,
      )
  })
  observer.observe(pane)
  void toast.onDidDismiss().then(() => observer.disconnect())
}

/**
 * Returns how far down the toasts on the screen and the card of an incoming call reach. The next toast is shown below
 * them, unless little room is left there.
 */
function endOfShownToasts(next: Element): number {
  const shown = document.querySelectorAll('ion-toast:not(.overlay-hidden)')
  const ends = Array.from(shown, (toast) => {
    const strip = toast !== next && toast.shadowRoot?.querySelector('.toast-wrapper.toast-top')
    return strip ? strip.getBoundingClientRect().bottom + GAP_PX : 0
  })
  const { bottom = 0 } = document.querySelector('.incoming-call')?.getBoundingClientRect() ?? {}
  // In a narrow window, the call is a sheet at the bottom.
  if (bottom && bottom < innerHeight / 2) ends.push(bottom + GAP_PX)
  const end = Math.max(0, ...ends)
  return end < innerHeight / 2 ? end : 0
}

/**
 * Fades a toast in below the header, or else at the offset that Ionic computed. Its own animation
 * slides for 400 ms.
 */
function fadeIn(toast: HTMLElement, { top, bottom }: { top?: string; bottom?: string } = {}) {
  const offset = `var(--kiv-toast-top, ${top ?? bottom})`
  return createAnimation()
    .addElement(toast.shadowRoot?.querySelector('.toast-wrapper') ?? toast)
    .beforeStyles({ transform: `translateY(max(${offset}, var(--kiv-toast-min-top)))` })
    .fromTo('opacity', 0.01, 1)
    .duration(150)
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

/** Returns the header of the currently visible page. */
export function findVisibleHeader(): HTMLElement | undefined {
  const headers = globalThis.document?.querySelectorAll<HTMLElement>(
    // A dialog that is closing can have a header, too.
    '.ion-page:not(.ion-page-hidden, .ion-page-invisible) ion-header:not([data-closing] *)',
  )
  return [...(headers ?? [])].findLast((header) => header.offsetParent && header.offsetHeight > 0)
}
