import { useEventListener, useMutationObserver } from '@vueuse/core'
import { type Ref, watch } from 'vue'

const ROW = '[data-row]'

/**
 * Makes a list a single Tab stop, with the arrow keys, Home and End moving between its rows. Each
 * row needs the attributes `data-row` and `tabindex="-1"`.
 */
export function useArrowFocus(list: Readonly<Ref<HTMLElement | null>>): void {
  let tabStop: HTMLElement | undefined

  const rows = () => [...(list.value?.querySelectorAll<HTMLElement>(ROW) ?? [])]
  const rowOf = ({ target }: Event) =>
    target instanceof HTMLElement && target.matches(ROW) ? target : undefined

  function moveTabStop(row: HTMLElement | undefined): void {
    if (tabStop) tabStop.tabIndex = -1
    tabStop = row
    if (row) row.tabIndex = 0
  }

  function keepTabStop(changes: MutationRecord[] = []): void {
    const stop = tabStop
    if (!stop?.isConnected)
      return moveTabStop(list.value?.querySelector<HTMLElement>(ROW) ?? undefined)
    // A row loses the focus when a new sort order moves it.
    const wasMoved = changes.some(({ removedNodes }) => removedNodes[0] === stop)
    if (wasMoved && stop === lastFocused && document.activeElement === document.body)
      stop.focus({ preventScroll: true })
  }

  async function focusEdge(isEnd: boolean): Promise<void> {
    // A long list renders the rows at its edge only after it has scrolled there.
    list.value?.scrollTo({ top: isEnd ? list.value.scrollHeight : 0 })
    await new Promise(requestAnimationFrame)
    rows()
      .at(isEnd ? -1 : 0)
      ?.focus()
  }

  function onKey(event: KeyboardEvent): void {
    const row = rowOf(event)
    if (!row || event.altKey || event.ctrlKey || event.metaKey) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) {
      const all = rows()
      const next = all[all.indexOf(row) + step]
      next?.focus({ preventScroll: true })
      next?.scrollIntoView({ block: 'nearest' })
    } else if (event.key === 'Home' || event.key === 'End') void focusEdge(event.key === 'End')
    else return
    event.preventDefault()
  }

  let lastFocused: HTMLElement | undefined
  useEventListener(document, 'focusin', (event) => {
    lastFocused = rowOf(event)
    if (lastFocused && list.value?.contains(lastFocused)) moveTabStop(lastFocused)
  })
  useEventListener(list, 'keydown', onKey)
  useMutationObserver(list, keepTabStop, { childList: true, subtree: true })
  watch(list, () => keepTabStop(), { flush: 'post' })
}
