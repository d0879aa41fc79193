import { useTimeoutFn } from '@vueuse/core'
import { shallowRef, watch } from 'vue'

export interface DebouncedTextOptions {
  /** The text as set from outside, such as by the URL. */
  external: () => string | undefined
  /** Called with the text once the user has stopped typing. */
  onChange: (text: string) => void
  /** In milliseconds. */
  delay?: number
}

/** Holds a field's text. Changes from outside are ignored while the user is typing. */
export function useDebouncedText({ external, onChange, delay = 300 }: DebouncedTextOptions) {
  const value = shallowRef(external() ?? '')
  let reported: string | undefined

  function report(): void {
    reported = value.value
    onChange(reported)
  }
  const { start, isPending } = useTimeoutFn(report, delay, { immediate: false })

  watch(value, () => start(), { flush: 'sync' })
  watch(external, (text) => {
    if (text !== undefined && text !== reported && !isPending.value) value.value = text
  })
  return { value }
}
