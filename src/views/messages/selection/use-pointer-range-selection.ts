import { useEventListener, useRafFn } from '@vueuse/core'
import { onScopeDispose, type Ref } from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { MessageSelection } from '@/stores/message-selection'
import { edgeScrollStep, SweptRows } from './swept-rows'

export interface SweepDeps {
  chatId: string
  scroller: Readonly<Ref<HTMLElement | null>>
  /** All display rows, oldest first, whether they are rendered or not. */
  rows: Readonly<Ref<readonly MessageRow[]>>
  /** Scrolls the timeline on the user's behalf. Negative distances lead to older rows. */
  scrollBy: (distance: number) => void
}

interface Gesture {
  pointerId: number
  pressedAt: { x: number; y: number }
  y: number
  pressedId: string
  /** The pressed row, if the press was on text. Inside that row the browser selects text. */
  textRow: Element | undefined
  /** The ids that were selected before the press. */
  base: readonly string[]
  /** Set once the press has become a sweep. */
  sweep?: { rows: SweptRows; appliedId?: string }
}

const THRESHOLD_PX = 5
const ROW = '[data-message-id]'
const CONTROLS = 'button, ion-icon, .reaction-bar, [data-testid=new-messages-divider]'
const TEXTS = '[data-testid=msg-text], .forwarded-content, .quote, a, input, textarea'

/** Selects a run of messages when the user presses the mouse on one row and sweeps over others. */
export function usePointerRangeSelection({ chatId, scroller, rows, scrollBy }: SweepDeps) {
  let gesture: Gesture | undefined
  let swallowsClick = false
  const loop = useRafFn(onFrame, { immediate: false })

  function onPointerDown(event: PointerEvent): void {
    const { target, pointerId, clientX: x, clientY: y } = event
    swallowsClick = false
    if (event.pointerType !== 'mouse' || event.button !== 0 || !(target instanceof Element)) return
    const isOnScrollbar = target === scroller.value && event.offsetX >= target.clientWidth
    if (isOnScrollbar || target.closest(CONTROLS)) return
    const row = rowNearest(y)
    const pressedId = row?.dataset.messageId
    // A press on a selected row may start a drag instead.
    if (!pressedId || MessageSelection.isSelected(pressedId)) return

    const base = MessageSelection.idsIn(chatId)
    const textRow = !base.length && target.closest(TEXTS) ? row : undefined
    if (!textRow) getSelection()?.removeAllRanges()
    gesture = { pointerId, pressedAt: { x, y }, y, pressedId, textRow, base }
  }

  function onPointerMove({ pointerId, clientX: x, clientY: y }: PointerEvent): void {
    if (gesture?.pointerId !== pointerId) return
    gesture.y = y
    const { pressedAt, textRow, sweep } = gesture
    const distance = Math.max(Math.abs(x - pressedAt.x), Math.abs(y - pressedAt.y))
    if (sweep || distance <= THRESHOLD_PX) return
    const text = textRow?.getBoundingClientRect()
    if (!text || y < text.top || y > text.bottom) startSweep(gesture)
  }

  function startSweep(started: Gesture): void {
    const { pressedId, pressedAt, y } = started
    const swept = SweptRows.from(rows.value, pressedId, y < pressedAt.y ? 'older' : 'newer')
    if (!swept || !scroller.value) return
    started.sweep = { rows: swept }
    getSelection()?.removeAllRanges()
    scroller.value.style.userSelect = 'none'
    selectUpToPointer()
    loop.resume()
  }

  function onFrame(): void {
    if (!gesture || !scroller.value) return
    selectUpToPointer()
    const step = edgeScrollStep(gesture.y, scroller.value.getBoundingClientRect())
    if (step) scrollBy(step)
  }

  function selectUpToPointer(): void {
    if (!gesture?.sweep) return
    const { sweep, base, y } = gesture
    const id = rowNearest(y)?.dataset.messageId
    if (!id || id === sweep.appliedId) return
    sweep.appliedId = id
    MessageSelection.setRange(chatId, [...base, ...sweep.rows.rangeTo(id, rows.value)])
  }

  /** Returns the rendered row closest to a height in the viewport, clamped to the timeline. */
  function rowNearest(y: number): HTMLElement | undefined {
    if (!scroller.value) return undefined
    const { top, bottom } = scroller.value.getBoundingClientRect()
    const at = Math.min(Math.max(y, top + 1), bottom - 1)
    let nearest: HTMLElement | undefined
    let least = Infinity
    for (const row of scroller.value.querySelectorAll<HTMLElement>(ROW)) {
      const box = row.getBoundingClientRect()
      const distance = Math.max(box.top - at, at - box.bottom)
      if (distance < least) [nearest, least] = [row, distance]
    }
    return nearest
  }

  function endGesture(): void {
    if (gesture?.sweep) {
      selectUpToPointer()
      loop.pause()
      scroller.value?.style.removeProperty('user-select')
      swallowsClick = true
    }
    gesture = undefined
  }

  function onClick(event: MouseEvent): void {
    if (!swallowsClick) return
    swallowsClick = false
    // A click made with the keyboard has no press that could have been a sweep.
    if (!event.detail) return
    event.preventDefault()
    event.stopPropagation()
  }

  useEventListener(scroller, 'pointerdown', onPointerDown)
  useEventListener(scroller, 'click', onClick, { capture: true })
  useEventListener(scroller, 'selectstart', (event) => {
    if (gesture && (gesture.sweep || !gesture.textRow)) event.preventDefault()
  })
  // On the window, because the pointer leaves the timeline to scroll it.
  useEventListener('pointermove', onPointerMove, { passive: true })
  useEventListener(['pointerup', 'pointercancel'], ({ pointerId }) => {
    if (gesture?.pointerId === pointerId) endGesture()
  })
  onScopeDispose(() => (gesture = undefined))

  return { isSweeping: (): boolean => gesture?.sweep !== undefined }
}
