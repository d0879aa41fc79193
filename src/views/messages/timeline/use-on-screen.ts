import { useMutationObserver } from '@vueuse/core'
import { onMounted, shallowRef } from 'vue'
import { sideMenus } from '@/shell/menus'
import type { Timeline } from './use-timeline'

/**
 * Returns a ref that is true while the timeline is visible: not on a hidden page, nor under an open
 * side menu.
 */
export function useOnScreen({ scroller }: Pick<Timeline, 'scroller'>) {
  const isOnScreen = shallowRef(false)
  const observed = shallowRef<HTMLElement[]>([])
  const page = () => scroller.value?.closest<HTMLElement>('.ion-page')

  function look(): void {
    const isHidden = page()?.classList.contains('ion-page-hidden')
    isOnScreen.value = !isHidden && !sideMenus().some(liesOver)
  }

  useMutationObserver(observed, look, { attributes: true, attributeFilter: ['class'] })
  onMounted(() => {
    observed.value = [page(), ...sideMenus()].filter(
      (element) => element !== undefined && element !== null,
    )
    look()
  })
  return isOnScreen
}

/** Whether a side menu is open as an overlay, rather than shown beside the chat. */
const liesOver = ({ classList }: HTMLElement): boolean =>
  classList.contains('show-menu') && !classList.contains('menu-pane-visible')
