import { useEventListener } from '@vueuse/core'
import { onBeforeUnmount, type Ref, watch } from 'vue'
import { sleep } from '@/base/sleep'
import { anchorAtScroll, type AnchorMap, anchorPosition } from './anchor-map'
import { createReadingSpotWriter, type ReadingSpotObject } from './reading-spot-writer'

/** Just after start-up, the account's reading spots may arrive a moment after the reader opens. */
const LOAD_TRIES = 8
const LOAD_PAUSE_MS = 250

/**
 * Restores the saved reading spot in a scroll box, holds that place when the text is laid out again,
 * and saves the spot as the user scrolls. Pass each new layout of the text to `setAnchors`.
 */
export function useReadingSpot(
  box: Readonly<Ref<HTMLElement | null>>,
  text: { readonly spot?: ReadingSpotObject | undefined; readonly length: number },
) {
  const writer = createReadingSpotWriter()
  let anchors: AnchorMap = new Map()
  /** The anchor at the top of the view, and how many pixels the view has moved past it. */
  let place: { anchor: number; past: number } | undefined
  /** The scroll offset that `place` was last computed from or restored to. */
  let knownOffset = 0
  /** Saves the last spot that the user scrolled to. Undefined until the user scrolls. */
  let note: ((force: boolean) => void) | undefined

  watch(
    () => text.spot?.id,
    async (_id, _before, onCleanup) => {
      let isCurrent = true
      onCleanup(() => (isCurrent = false))
      saveNow()
      place = note = undefined
      for (let tries = 0; text.spot && tries < LOAD_TRIES; tries++) {
        const anchor = await writer.load(text.spot)
        if (!isCurrent || place) return
        if (anchor !== undefined) {
          place = { anchor, past: 0 }
          return scrollToPlace()
        }
        await sleep(LOAD_PAUSE_MS)
      }
    },
    { immediate: true },
  )

  function scrollToPlace(): void {
    if (!box.value || !place || !anchors.size) return
    box.value.scrollTop = (anchorPosition(anchors, place.anchor) ?? 0) + place.past
    knownOffset = box.value.scrollTop
  }

  function onScroll(): void {
    const offset = box.value?.scrollTop ?? knownOffset
    if (offset === knownOffset || !anchors.size) return
    knownOffset = offset
    const anchor = anchorAtScroll(anchors, offset) ?? 0
    place = { anchor, past: offset - (anchors.get(anchor) ?? 0) }
    const { spot, length } = text
    note = spot && ((force) => void writer.note(spot, anchor, length, force))
    note?.(false)
  }

  // Nothing is measured here: a closed dialog has no layout, and all its anchors would be at 0.
  function saveNow(): void {
    note?.(true)
  }

  useEventListener(box, 'scroll', onScroll, { passive: true })
  useEventListener(document, 'visibilitychange', saveNow)
  onBeforeUnmount(saveNow)

  return {
    setAnchors(measured: AnchorMap): void {
      const isFirst = !anchors.size
      anchors = measured
      // The user may have scrolled a huge text while it was still being drawn.
      if (isFirst) onScroll()
      scrollToPlace()
    },
  }
}
