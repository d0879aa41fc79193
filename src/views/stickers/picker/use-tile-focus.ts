/*
 * Keeps one tile of a grid reachable by Tab and moves focus with the arrow keys. Focus drives the
 * Tab stop: a key press only focuses the neighbour, and the `focusin` listener then moves the
 * stop. Tiles are looked up afresh each time, because the drawn set can change.
 */
import { useEventListener } from '@vueuse/core'
import { nextTick, type Ref, watch } from 'vue'

const TILE = '[data-tile]'

/** Makes a grid of tiles a single Tab stop, with the arrow keys moving between the tiles. */
export function useTileFocus(
  grid: Readonly<Ref<HTMLElement | null>>,
  content: () => unknown,
): void {
  const tiles = () => [...(grid.value?.querySelectorAll<HTMLElement>(TILE) ?? [])]

  function moveTabStop(tile: HTMLElement | undefined): void {
    if (!tile) return
    for (const each of tiles()) each.tabIndex = each === tile ? 0 : -1
  }

  // The first tile takes over when the one with the Tab stop is no longer drawn.
  useEventListener(grid, 'focusin', ({ target }) => {
    if (target instanceof HTMLElement && target.matches(TILE)) moveTabStop(target)
  })
  const keepTabStop = async (): Promise<void> => {
    // The tiles must be in the DOM before the search for a Tab stop.
    await nextTick()
    if (!grid.value?.querySelector(`${TILE}[tabindex="0"]`)) moveTabStop(tiles()[0])
  }
  watch([grid, content], keepTabStop, { flush: 'post' })
  useEventListener(grid, 'scroll', keepTabStop, { passive: true })

  useEventListener(grid, 'keydown', (event) => {
    const all = tiles()
    const at = all.findIndex((tile) => tile === document.activeElement)
    const current = all[at]
    if (!current) return
    const next = neighbour(all, at, current, event.key)
    if (next === undefined) return
    // Also reached at an edge, where `next` is null: the key is used up, but focus stays.
    event.preventDefault()
    next?.focus({ preventScroll: true })
    next?.scrollIntoView({ block: 'nearest' })
  })
}

/** Returns undefined for other keys, and null at the edge. */
function neighbour(
  all: readonly HTMLElement[],
  at: number,
  current: HTMLElement,
  key: string,
): HTMLElement | null | undefined {
  const { left, top } = current.getBoundingClientRect()
  // Expects tiles ordered outwards from the current one, so the first with another `top` marks the
  // adjacent row. From left 100, a row at 0, 90 and 180 gives distances 100, 10 and 80, so the
  // tile at 90 wins.
  const nearestIn = (line: readonly HTMLElement[]): HTMLElement | null => {
    const boxes = line.map((tile) => ({ tile, box: tile.getBoundingClientRect() }))
    const [first] = boxes.filter(({ box }) => box.top !== top)
    return (
      boxes
        .filter(({ box }) => box.top === first?.box.top)
        .sort((a, b) => Math.abs(a.box.left - left) - Math.abs(b.box.left - left))[0]?.tile ?? null
    )
  }
  switch (key) {
    case 'ArrowRight':
      return all[at + 1] ?? null
    case 'ArrowLeft':
      return all[at - 1] ?? null
    case 'ArrowDown':
      return nearestIn(all.slice(at + 1, at + 12))
    case 'ArrowUp':
      // From index 5 this looks at tiles 4 down to 0. Without the `Math.max`, the start of -6
      // would count from the end of the array.
      return nearestIn(all.slice(Math.max(0, at - 11), at).reverse())
    default:
      return undefined
  }
}
