/*
 * Supplies `useSidebarWidth` with the stored setting, the window's width and a way to save, and
 * turns its functions into listeners for the resize handle. A drag begins from the measured width
 * and ends with saving.
 */
import { useMediaQuery, useWindowSize } from '@vueuse/core'
import type { Ref } from 'vue'
import { localUser } from '@/account/current-user'
import { logError } from '@/base/errors'
import { WIDE_WINDOW } from '@/shell/menus'
import { changeSettings } from '@/storage/settings/actions'
import { useSidebarWidth } from './use-sidebar-width'

/** Connects the resizable chat list column inside `screen` to the `sidebarWidth` setting. */
export function useSidebarColumn(screen: Readonly<Ref<HTMLElement | null>>) {
  const { width: viewport } = useWindowSize()
  const { styleVars, dragging, beginDrag, dragTo, endDrag, reset } = useSidebarWidth({
    saved() {
      // Anything but a positive number counts as no saved width.
      const saved = localUser()?.settings?.['sidebarWidth']
      return typeof saved === 'number' && saved > 0 ? saved : undefined
    },
    persist: (sidebarWidth) => changeSettings({ sidebarWidth }),
    viewportWidth: () => viewport.value,
  })
  const measure = (): number => screen.value?.querySelector('ion-menu')?.offsetWidth ?? 0
  const logFailure = logError('[ChatView] The width of the chat list was not saved:')

  return {
    isWide: useMediaQuery(WIDE_WINDOW),
    styleVars,
    dragging,
    /** Returns the column's rendered width, in pixels. */
    measure,
    /** Listeners for `v-on` on `SidebarResizeHandle`. */
    handleEvents: {
      // Without a saved width there is no number to start from, so the rendered one is taken.
      begin: (x: number) => beginDrag(measure(), x),
      move: dragTo,
      // `endDrag` rejects if saving fails. Nobody awaits a listener, so the failure is logged
      // here.
      end: () => endDrag().catch(logFailure),
      reset: () => reset().catch(logFailure),
    },
  }
}
