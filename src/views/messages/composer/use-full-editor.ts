import { useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, type Ref, shallowRef, watch } from 'vue'
import { composerCanvasFillsBand, composerCanvasHeight } from './height'

/** The height in pixels at which the closed composer's field stops growing. */
const MAX_FIELD_HEIGHT = 176

interface FullEditorDeps {
  bar: Readonly<Ref<HTMLElement | null>>
  textarea: Readonly<Ref<HTMLTextAreaElement | null | undefined>>
  chat: Readonly<Ref<string>>
  text: Readonly<Ref<string>>
}

/**
 * Holds the state and size of the full editor, which opens by itself when the text outgrows the
 * field. The editor is the same textarea made taller, so the caret and the undo history survive.
 */
export function useFullEditor({ bar, textarea, chat, text }: FullEditorDeps) {
  const isExpanded = shallowRef(false)
  const isOverflowing = shallowRef(false)
  let wasClosedByUser = false

  function reset(): void {
    isExpanded.value = isOverflowing.value = wasClosedByUser = false
  }

  function checkOverflow(): void {
    if (!text.value || !textarea.value) return reset()
    if (isExpanded.value || !textarea.value.clientHeight) return
    isOverflowing.value = textarea.value.scrollHeight > MAX_FIELD_HEIGHT
    if (isOverflowing.value && !wasClosedByUser) isExpanded.value = true
  }
  watch(chat, reset)
  watch([text, textarea, isExpanded], checkOverflow, { flush: 'post' })

  const measures = shallowRef({ band: 0, header: 0, chrome: 80 })
  function measure(): void {
    const wrapper = textarea.value?.parentElement
    if (!isExpanded.value || !bar.value || !wrapper) return
    measures.value = {
      band: Math.round(window.visualViewport?.height ?? innerHeight),
      header: Math.round(bar.value.closest('main')?.getBoundingClientRect().top ?? 0),
      chrome: bar.value.offsetHeight - wrapper.offsetHeight,
    }
  }
  watch(isExpanded, measure, { flush: 'post' })
  useEventListener([window, window.visualViewport ?? window], 'resize', measure)
  // Deferred, because resizing an element inside its own observer is reported as an error.
  useResizeObserver(bar, () => requestAnimationFrame(measure))

  const isScrolled = shallowRef(false)
  useEventListener(textarea, 'scroll', () => (isScrolled.value = textarea.value!.scrollTop > 2), {
    passive: true,
  })

  return {
    isExpanded,
    isScrolled,
    canOpen: computed(
      () =>
        !isExpanded.value &&
        /\S/.test(text.value) &&
        (isOverflowing.value || text.value.includes('\n')),
    ),
    canvas: computed(() => composerCanvasHeight(measures.value)),
    fillsBand: computed(() => composerCanvasFillsBand(measures.value)),
    open(): void {
      wasClosedByUser = false
      isExpanded.value = true
    },
    close(): void {
      wasClosedByUser = true
      isExpanded.value = false
    },
    reset,
  }
}
