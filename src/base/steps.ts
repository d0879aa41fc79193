/** How long `visitInSteps` keeps the thread at a time. */
const STEP_MS = 10

/** Yields to the event loop. A timer would take 4 ms or more, and a second in a hidden page. */
export const pause = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.addEventListener('message', () => {
      port1.close()
      resolve()
    })
    port1.start()
    port2.postMessage(null)
  })

/** Calls `visit` for each item, with pauses in which the page can respond to the user. */
export async function visitInSteps<Item>(
  items: Iterable<Item>,
  visit: (item: Item) => void,
): Promise<void> {
  let stepEnd = performance.now() + STEP_MS
  for (const item of items) {
    visit(item)
    if (performance.now() < stepEnd) continue
    await pause()
    stepEnd = performance.now() + STEP_MS
  }
}
