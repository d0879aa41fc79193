import {
  useElementBounding,
  useEventListener,
  useMediaQuery,
  useResizeObserver,
} from '@vueuse/core'
import { computed, nextTick, type Ref, shallowRef, watch, watchEffect } from 'vue'
import { currentDock } from './docks'
import { floatingPlayerBox, overlap } from './floating-player-box'
import { miniPlayerPosition, NARROW_WINDOW, setMiniPlayerPosition } from './mini-player-place'
import { startedCard } from './started-card'

/** The gap kept between a floating player and the window's right and bottom edges. */
export const MINI_PLAYER_EDGE_PX = 12
/** The gap to a card that the player has moved away from. Its bubble is wider than the card. */
const CARD_GAP_PX = 24
const FIRST_WIDTH_PX = 720

/** Places the mini player: in a dock, or floating where the user has dragged it. */
export function usePlayerPlacement(
  element: Readonly<Ref<HTMLElement | null>>,
  fileId: () => string | undefined,
) {
  const width = shallowRef(FIRST_WIDTH_PX)
  const isDragging = shallowRef(false)
  const isNarrow = useMediaQuery(NARROW_WINDOW)
  const dock = computed(() => (miniPlayerPosition.value.docked ? currentDock.value : undefined))

  useResizeObserver(element, ([entry]) => {
    if (entry?.contentRect.width) width.value = entry.contentRect.width
  })

  const bounds = useElementBounding(element)
  watchEffect(() => {
    const { left, right, top, bottom } = bounds
    const isFloating = element.value && !dock.value
    floatingPlayerBox.value = isFloating
      ? { left: left.value, right: right.value, top: top.value, bottom: bottom.value }
      : undefined
  })

  /** Keeps the whole player inside the window. */
  function clamp(x: number, y: number): [x: number, y: number] {
    const box = element.value?.getBoundingClientRect()
    if (!box) return [x, y]
    const room = (size: number, total: number) =>
      Math.max(0, (total - size - MINI_PLAYER_EDGE_PX) / total)
    return [
      Math.min(x, room(box.width, window.innerWidth)),
      Math.min(y, room(box.height, window.innerHeight)),
    ]
  }

  function keepInside(): void {
    if (dock.value) return
    const { x, y } = miniPlayerPosition.value
    const [left, top] = clamp(x, y)
    if (left !== x || top !== y) setMiniPlayerPosition(left, top)
  }
  useEventListener(window, 'resize', keepInside)
  watch([fileId, dock, element], () => nextTick(keepInside))

  /** Moves a player that covers the card beside it, or above it if the window is too narrow. */
  function uncover(card: Element): void {
    const player = element.value?.getBoundingClientRect()
    const box = card.getBoundingClientRect()
    if (!player || !overlap(player, box)) return
    const left = box.left - player.width - CARD_GAP_PX
    const top = box.top - player.height - CARD_GAP_PX
    const [x, y] = left >= 0 ? [left, player.top] : [player.left, Math.max(0, top)]
    setMiniPlayerPosition(x / window.innerWidth, y / window.innerHeight)
  }
  watch([startedCard, element], async ([card, player]) => {
    if (!card || !player) return
    startedCard.value = null
    await nextTick(keepInside)
    // A docked player makes the chat smaller, so the card may no longer be in view.
    card.scrollIntoView({ block: 'nearest' })
    if (!dock.value) uncover(card)
  })

  function startDrag(press: PointerEvent): void {
    const box = element.value?.getBoundingClientRect()
    if (!box || dock.value || isNarrow.value || isDragging.value || press.button) return
    const [offsetX, offsetY] = [press.clientX - box.left, press.clientY - box.top]
    const stops = [
      useEventListener(window, 'pointermove', ({ pointerId, clientX, clientY }) => {
        if (pointerId !== press.pointerId) return
        const left = Math.max(0, (clientX - offsetX) / window.innerWidth)
        const top = Math.max(0, (clientY - offsetY) / window.innerHeight)
        setMiniPlayerPosition(...clamp(left, top))
      }),
      useEventListener(window, ['pointerup', 'pointercancel'], ({ pointerId }) => {
        if (pointerId !== press.pointerId) return
        isDragging.value = false
        for (const stop of stops) stop()
      }),
    ]
    isDragging.value = true
  }

  return {
    width,
    isDragging,
    /** The dock that the player is drawn in, if any. */
    dock,
    style: computed(() => {
      const { x, y } = miniPlayerPosition.value
      return dock.value ? undefined : { left: `${x * 100}%`, top: `${y * 100}%` }
    }),
    startDrag,
  }
}
