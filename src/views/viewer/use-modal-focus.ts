import { useMutationObserver } from '@vueuse/core'
import { onScopeDispose, type Ref, watch } from 'vue'
import { isDialogOpen } from '@/shell/navigation/overlays'

/**
 * Ionic's own dialogs, menus and toasts lie above the viewer, and so do an incoming call, notices of
 * new messages and the lock of a local node.
 */
const isAbove = (element: Element): boolean =>
  /^(ION-(?!APP)|DIALOG$)/.test(element.tagName) || element.hasAttribute('data-above-viewer')

/**
 * Moves the focus into an element that covers the page, and keeps it from what lies below. The focus
 * returns when the element goes.
 */
export function useModalFocus(cover: Readonly<Ref<HTMLElement | null>>): void {
  const covered = new Set<HTMLElement>()

  function coverSiblings(): void {
    for (const sibling of cover.value?.parentElement?.children ?? []) {
      if (!(sibling instanceof HTMLElement) || sibling.inert) continue
      if (sibling === cover.value || isAbove(sibling)) continue
      sibling.inert = true
      covered.add(sibling)
    }
  }

  function uncover(): void {
    for (const sibling of covered) sibling.inert = false
    covered.clear()
  }

  watch(
    cover,
    (element, _, onCleanup) => {
      if (!element) return
      const { activeElement: before } = document
      coverSiblings()
      element.focus({ preventScroll: true })
      onCleanup(() => {
        uncover()
        if (before instanceof HTMLElement) before.focus({ preventScroll: true })
      })
    },
    { flush: 'post' },
  )
  // The mini player appears with the first song that is started in the viewer.
  useMutationObserver(() => cover.value?.parentElement, coverSiblings, { childList: true })
  // A button that goes once it has been pressed would take the focus with it.
  useMutationObserver(
    cover,
    () => {
      const isLost = document.activeElement === document.body && !isDialogOpen()
      if (isLost) cover.value?.focus({ preventScroll: true })
    },
    { childList: true, subtree: true },
  )
  onScopeDispose(uncover)
}
