import { useEventListener } from '@vueuse/core'
import { shallowRef } from 'vue'
import { cssVariableValue } from '@/platform/window/css-variable-value'

const SIDES = ['top', 'right', 'bottom', 'left']

/** Returns the screen's safe-area insets and the window's size as texts, and keeps them current. */
export function useSafeArea() {
  const texts = shallowRef(measure())
  useEventListener(['resize', 'orientationchange'], () => (texts.value = measure()))
  return texts
}

function measure() {
  // Scripts can read env() only through the computed style of an element.
  const probe = document.body.appendChild(document.createElement('div'))
  const padding = SIDES.map((side) => `env(safe-area-inset-${side}, 0px)`).join(' ')
  probe.style.cssText = `position: absolute; visibility: hidden; padding: ${padding}`
  const style = getComputedStyle(probe)
  const fromSystem = SIDES.map((side) => style.getPropertyValue(`padding-${side}`)).join(' / ')
  probe.remove()
  return {
    fromSystem,
    fromShell: SIDES.map((side) => cssVariableValue(`--safe-area-inset-${side}`) || '-').join(
      ' / ',
    ),
    windowSize: `${innerWidth}x${innerHeight}`,
  }
}
