import { useEventListener } from '@vueuse/core'
import { computed, nextTick, type Ref, shallowRef, watch } from 'vue'
import type { SearchHit } from '@/search/engine'
import { isOverlayOpen } from '@/shell/navigation/overlays'

export interface HitKeysDeps {
  panel: Readonly<Ref<HTMLElement | null>>
  /** The hits in the order in which they are shown. */
  hits: Readonly<Ref<readonly SearchHit[]>>
  open: (hit: SearchHit) => void
  close: () => void
}

/** Lets the arrow keys pick a search hit and Enter open it. Returns the picked hit. */
export function useHitKeys({ panel, hits, open, close }: HitKeysDeps) {
  const index = shallowRef(0)
  const active = computed(() => hits.value[index.value])
  // The same search runs again while the chats are loading, and must not move the user's choice.
  watch(hits, (now, before) => {
    const picked = index.value ? before[index.value]?.messageId : undefined
    index.value = Math.max(
      0,
      now.findIndex(({ messageId }) => messageId === picked),
    )
  })

  useEventListener(window, 'keydown', (event: KeyboardEvent) => {
    if (event.isComposing || event.defaultPrevented || isOverlayOpen()) return
    const focused = document.activeElement
    const isUnfocused = !focused || focused === document.body
    const isInPanel = isUnfocused || panel.value?.contains(focused)
    const isInField = isInPanel && (isUnfocused || focused instanceof HTMLInputElement)
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]

    if (event.key === 'Escape') close()
    else if (event.key === 'Enter' && isInField && active.value) open(active.value)
    else if (step && isInPanel && active.value) void move(step)
    else return
    event.preventDefault()
  })

  const activeRow = () => panel.value?.querySelector<HTMLElement>('[aria-current]')

  async function move(step: number): Promise<void> {
    const hadFocus = activeRow() === document.activeElement
    index.value = Math.min(Math.max(index.value + step, 0), hits.value.length - 1)
    await nextTick()
    activeRow()?.scrollIntoView({ block: 'nearest' })
    if (hadFocus) activeRow()?.focus()
  }

  return active
}
