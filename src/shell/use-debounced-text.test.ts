/*
 * Runs the composable on fake timers to pin its default pause of 300 ms.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { shallowRef } from 'vue'
import { useDebouncedText } from './use-debounced-text'

it('reports typed text after a pause, and accepts outside text only while nobody types', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const external = shallowRef<string>()
  const onChange = vi.fn()
  const { value } = useDebouncedText({ external: () => external.value, onChange })

  value.value = 't'
  await vi.advanceTimersByTimeAsync(200)
  value.value = 'tea'
  external.value = 'ignored'
  // The second edit restarted the pause, so the report is due at 200 + 300 = 500 ms, not at 300.
  await vi.advanceTimersByTimeAsync(299)
  expect(onChange).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(onChange.mock.calls).toEqual([['tea']])

  external.value = 'coffee'
  // Lets Vue run the queued watcher of the outside text.
  await vi.advanceTimersByTimeAsync(0)
  expect(value.value).toBe('coffee')
})
