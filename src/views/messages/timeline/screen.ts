import { useMutationObserver } from '@vueuse/core'
import { onMounted, shallowRef } from 'vue'
import { sideMenus } from '@/shell/menus'
import type { Timeline } from './context'

/** Whether the timeline is on the screen: not on a page that was left, nor under an open side menu. */
export function useOnScreen({ scroller }: Timeline) {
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

/** Beside the chat it covers nothing. */
const liesOver = ({ classList }: HTMLElement): boolean =>
  classList.contains('show-menu') && !classList.contains('menu-pane-visible')
