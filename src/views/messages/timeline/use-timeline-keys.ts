import { useEventListener } from '@vueuse/core'
import { type Ref, shallowRef, watch } from 'vue'
import { isOverlayOpen } from '@/shell/navigation/overlays'
import { findRow, findSlot, isInView, messageIdAt } from './row-elements'
import type { FloatingLabelsState } from './floating/use-floating-labels'
import type { useGlides } from './scrolling/use-glides'
import type { Timeline } from './use-timeline'
import type { useTimelineJumps } from './scrolling/use-timeline-jumps'

export interface TimelineKeysDeps {
  glides: ReturnType<typeof useGlides>
  jumps: ReturnType<typeof useTimelineJumps>
  labels: FloatingLabelsState
  isOnScreen: Readonly<Ref<boolean>>
}

/** The share of the viewport that PageUp and PageDown scroll. */
const PAGE = 0.9

/** Focused elements that use all of the timeline's keys themselves. */
const FIELDS = 'input, textarea, select, [contenteditable], [role=slider], [role=menu], ion-menu'
const BUTTONS = 'button, a[href], summary, [role=button], [role=checkbox]'

/** The buttons that Space and Enter press on the cursor row, in order of preference. */
const CURSOR_BUTTONS = new Map([
  [' ', ['.text-actions [aria-expanded]']],
  [
    'Enter',
    // A song is opened, not played.
    ['[data-testid="msg-open-reader"]', '[data-file-id] button:not([data-testid="audio-play"])'],
  ],
])

/** Lets the keyboard scroll the active timeline from anywhere on the page, and act on its cursor row. */
export function useTimelineKeys(timeline: Timeline, deps: TimelineKeysDeps) {
  const { inputs, scroller, content } = timeline
  const { glides, jumps, labels, isOnScreen } = deps
  /** Whether to mark the cursor row: from a scrolling key until the pointer is used again. */
  const showsCursor = shallowRef(false)

  // Set directly: rendering two rows again for each one that is scrolled past would be slow.
  function markCursor(messageId: string | undefined, isCursor: boolean): void {
    const slot = messageId && findSlot(content.value, messageId)
    if (!slot) return
    slot.classList.toggle('cursor-here', isCursor)
    if (isCursor) slot.setAttribute('data-cursor', 'true')
    else slot.removeAttribute('data-cursor')
  }
  watch(
    labels.timelineCursor,
    (now, before) => {
      markCursor(before, false)
      markCursor(now, true)
    },
    { flush: 'post' },
  )

  const page = (): number => PAGE * (scroller.value?.clientHeight ?? 0)
  const scrollKeys = new Map<string, (isRepeat: boolean) => unknown>([
    ['ArrowUp', (isRepeat) => glides.push(-1, isRepeat)],
    ['ArrowDown', (isRepeat) => glides.push(1, isRepeat)],
    ['PageUp', () => glides.glideBy(-page())],
    ['PageDown', () => glides.glideBy(page())],
    ['Home', jumps.jumpToPreviousDay],
    ['End', jumps.backToLatest],
  ])

  function onKey(event: KeyboardEvent): void {
    if (inputs.isInactive || !isForTimeline(event) || !isOnScreen.value || isOverlayOpen()) return
    const scroll = scrollKeys.get(event.key)
    if (!scroll) return actOnCursor(event)
    event.preventDefault()
    showsCursor.value = !messageIdAt(document.activeElement)
    jumps.yieldToUser()
    void scroll(event.repeat)
  }

  function actOnCursor(event: KeyboardEvent): void {
    const button = CURSOR_BUTTONS.get(event.key)
      ?.map((selector) => cursorRow()?.querySelector<HTMLElement>(selector))
      .find(Boolean)
    if (!button) return
    event.preventDefault()
    button.click()
  }

  /** Returns the focused row if it is in view, or else the row at the centre of the viewport. */
  function cursorRow(): Element | undefined {
    const focused = findRow(content.value, messageIdAt(document.activeElement) ?? '')
    if (focused && scroller.value && isInView(scroller.value, focused)) return focused
    labels.track()
    return findRow(content.value, labels.timelineCursor.value ?? '')
  }

  useEventListener(window, 'keydown', onKey)
  useEventListener(window, 'keyup', ({ key }) => key.startsWith('Arrow') && glides.release())
  // A key that is released while another window has the focus is never reported.
  useEventListener(window, 'blur', () => glides.release())
  useEventListener(window, ['pointerdown', 'wheel'], () => (showsCursor.value = false), {
    passive: true,
  })

  return { showsCursor }
}

/** Whether a key is free for the timeline, rather than meant for the focused control. */
function isForTimeline(event: KeyboardEvent): boolean {
  const { key, target, defaultPrevented, ctrlKey, metaKey, altKey, shiftKey } = event
  if (defaultPrevented || ctrlKey || metaKey || altKey || shiftKey) return false
  if (!(target instanceof Element)) return true
  // ArrowDown has no use in the empty composer, whereas ArrowUp edits the last message.
  if (target instanceof HTMLTextAreaElement) return key === 'ArrowDown' && !target.value
  return !target.closest(key === ' ' || key === 'Enter' ? `${FIELDS}, ${BUTTONS}` : FIELDS)
}
