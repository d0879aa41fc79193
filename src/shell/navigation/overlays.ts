import { shallowReactive, watch } from 'vue'
import type { Router } from 'vue-router'
import { isTouchDevice } from '@/platform/window/is-touch-device'

interface Overlay {
  close: () => void
  /** False for states that Back ends although they cover nothing, such as a selection. */
  coversPage: boolean
  /** Closes it because the page shows something else now, and not because the user dismissed it. */
  setAside: () => void
}

/** The open dialogs and menus, topmost last. */
const overlays = shallowReactive<Overlay[]>([])

/**
 * Closes a dialog, menu or picker when the URL changes, so that it never acts on another chat than
 * the one it was opened for. Lasts until the current effect scope is disposed.
 */
export function closeOnNavigation(
  isOpen: () => boolean,
  close: () => void,
  { coversPage = true, setAside = close }: Partial<Omit<Overlay, 'close'>> = {},
): void {
  const overlay = { close, coversPage, setAside }
  watch(
    isOpen,
    (open, _, onCleanup) => {
      if (!open) return
      overlays.push(overlay)
      onCleanup(() => overlays.splice(overlays.indexOf(overlay), 1))
    },
    { immediate: true, flush: 'sync' },
  )
}

// Ionic keeps closed overlays in the page and marks them as hidden.
const SHOWN_OVERLAY =
  ':is(ion-modal, ion-popover, ion-alert, ion-action-sheet):not(.overlay-hidden), dialog[open]'

/**
 * Whether one of Ionic's dialogs, menus or pickers is open, or the lock of a local node. They lie
 * above everything else.
 */
export const isDialogOpen = (): boolean => document.querySelector(SHOWN_OVERLAY) !== null

/** Like `isOverlayOpen`, but reactive, and false as soon as the last one begins to close. */
export const isPageCovered = (): boolean => overlays.some(({ coversPage }) => coversPage)

/** Whether a dialog, menu or picker is open, in which case page-wide keys must not act. */
export const isOverlayOpen = (): boolean => isPageCovered() || isDialogOpen()

/** Returns false if nothing was open. */
export function closeTopmostOverlay(): boolean {
  const topmost = overlays.at(-1)
  topmost?.close()
  return topmost !== undefined
}

/** Closes all dialogs, menus and pickers, for a step that shows the page without navigating. */
export function closeOverlays(): void {
  for (const { setAside } of [...overlays].reverse()) setAside()
}

/** Closes overlays when the router navigates. On a phone, Back closes the topmost one instead. */
export function closeOverlaysWith(router: Router): void {
  if (isTouchDevice()) keepBackOnPage(router)
  let isGoingBack = false
  router.options.history.listen((_to, _from, { delta }) => (isGoingBack = delta < 0))
  router.beforeEach(() => {
    const topmost = isGoingBack && isTouchDevice() ? overlays.at(-1) : undefined
    isGoingBack = false
    topmost?.close()
    return !topmost
  })
  router.afterEach((_to, _from, failure) => {
    if (!failure) closeOverlays()
  })
}

/**
 * On the page's first history entry, Back leaves the page without asking the router. So an overlay
 * that opens there repeats the entry, and Back skips the repeat once nothing is left to close.
 */
function keepBackOnPage({ options: { history } }: Router): void {
  watch(
    () => overlays.length > 0,
    (isCovered) => {
      if (isCovered && !history.state.back) history.push(history.location)
    },
  )
  history.listen((to, from, { delta }) => {
    if (delta < 0 && to === from && !overlays.length) history.go(-1)
  })
}
