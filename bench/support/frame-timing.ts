export const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
const nextTask = () => new Promise((resolve) => setTimeout(resolve))

/**
 * Starts `work` and returns the milliseconds until the frame in which `isDone` holds has been
 * rendered.
 */
export async function untilDrawn(
  work: () => unknown,
  isDone: () => boolean = () => true,
  limitMs = 20_000,
): Promise<number> {
  await nextFrame()
  await nextTask()
  const start = performance.now()
  void work()
  do {
    await nextFrame()
    if (performance.now() - start > limitMs) throw new Error(`Never drawn: ${String(work)}`)
  } while (!isDone())
  await nextTask()
  return performance.now() - start
}

/** Returns the longest time for which the main thread was blocked until `isDone` holds. */
export async function longestBlockDuring(
  work: () => unknown,
  isDone: () => boolean,
): Promise<number> {
  await nextFrame()
  await nextTask()
  let longest = 0
  let before = performance.now()
  const { port1, port2 } = new MessageChannel()
  const turn = () => {
    const now = performance.now()
    longest = Math.max(longest, now - before)
    before = now
    port2.postMessage(0)
  }
  port1.addEventListener('message', turn)
  port1.start()
  turn()
  await untilDrawn(work, isDone)
  port1.close()
  return longest
}
