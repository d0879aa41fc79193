import { computed, ref } from 'vue'

export type WhileBusy = ReturnType<typeof useBusy>['whileBusy']

/** Returns a flag that is true while any task that was passed to `whileBusy` is running. */
export function useBusy() {
  const running = ref(0)

  async function whileBusy<Result>(task: () => Promise<Result>): Promise<Result> {
    running.value++
    try {
      return await task()
    } finally {
      running.value--
    }
  }

  return { busy: computed(() => running.value > 0), whileBusy }
}
