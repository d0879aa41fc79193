import { shallowReactive, watch } from 'vue'
import type { Router } from 'vue-router'
import { isTouchDevice } from '@/platform/window/is-touch-device'

/** The functions that close the open dialogs and menus, topmost last. */
const closers = shallowReactive<(() => void)[]>([])

/** The closers of states that Back ends although they cover nothing, such as a selection. */
const nonCovering = new WeakSet<() => void>()

/**
 * Closes a dialog, menu or picker when the URL changes, so that it never acts on another chat than
 * the one it was opened for. Lasts until the current effect scope is disposed.
 */
export function closeOnNavigation(
  isOpen: () => boolean,
  close: () => void,
  { coversPage = true } = {},
): void {
  if (!coversPage) nonCovering.add(close)
  watch(
    isOpen,
    (open, _, onCleanup) => {
      if (!open) return
      closers.push(close)
      onCleanup(() => closers.splice(closers.indexOf(close), 1))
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
export const isPageCovered = (): boolean => closers.some((close) => !nonCovering.has(close))

/** Whether a dialog, menu or picker is open, in which case page-wide keys must not act. */
export const isOverlayOpen = (): boolean => isPageCovered() || isDialogOpen()

/** Returns false if nothing was open. */
export function closeTopmostOverlay(): boolean {
  const close = closers.at(-1)
  close?.()
  return close !== undefined
}

/** Closes all dialogs, menus and pickers, for a step that shows the page without navigating. */
export function closeOverlays(): void {
  for (const close of [...closers].reverse()) close()
}

/** Closes overlays when the router navigates. On a phone, Back closes the topmost one instead. */
export function closeOverlaysWith(router: Router): void {
  if (isTouchDevice()) keepBackOnPage(router)
  let isGoingBack = false
  router.options.history.listen((_to, _from, { delta }) => (isGoingBack = delta < 0))
  router.beforeEach(() => {
    const closeTopmost = isGoingBack && isTouchDevice() ? closers.at(-1) : undefined
    isGoingBack = false
    closeTopmost?.()
    return !closeTopmost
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
    () => closers.length > 0,
    (isCovered) => {
      if (isCovered && !history.state.back) history.push(history.location)
    },
  )
  history.listen((to, from, { delta }) => {
    if (delta < 0 && to === from && !closers.length) history.go(-1)
  })
}
