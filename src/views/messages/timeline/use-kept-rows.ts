import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, shallowRef } from 'vue'
import type { RowRange } from '../rules/row-heights'
import { messageIdAt } from './row-elements'
import type { Timeline } from './use-timeline'

/**
 * Returns the rows that must stay in the document when they scroll out of view. Removing them would
 * lose the focus, end a touch or drag that began on them, or cut the text selection.
 */
export function useKeptRows({ content, indexOf }: Timeline): ComputedRef<RowRange[]> {
  const focused = shallowRef<string>()
  const pressed = shallowRef<string>()
  const selectionStart = shallowRef<string>()
  const selectionEnd = shallowRef<string>()

  // The last focused row is kept after it lost the focus, since a closing menu returns it there.
  useEventListener(content, 'focusin', ({ target }) => (focused.value = messageIdAt(target)))
  useEventListener(content, 'pointerdown', ({ target }) => (pressed.value = messageIdAt(target)), {
    capture: true,
  })
  useEventListener(document, 'selectionchange', () => {
    const { anchorNode, focusNode } = getSelection() ?? {}
    selectionStart.value = messageIdAt(anchorNode)
    selectionEnd.value = messageIdAt(focusNode)
  })

  function spanning(...ids: (string | undefined)[]): RowRange[] {
    const indices = ids.map(indexOf).filter((index) => index >= 0)
    return indices.length ? [{ start: Math.min(...indices), end: Math.max(...indices) + 1 }] : []
  }

  return computed(() => [
    ...spanning(focused.value),
    ...spanning(pressed.value),
    ...spanning(selectionStart.value, selectionEnd.value),
  ])
}
