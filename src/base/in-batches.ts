interface Call<Key, Result> {
  key: Key
  resolve: (result: Result) => void
  reject: (error: unknown) => void
}

/**
 * Turns a look-up of many keys into one of a single key. A lone call runs at once. Calls made during
 * a run share the next one.
 */
export function inBatches<Key, Result>(
  lookUp: (keys: Key[]) => Promise<readonly Result[]>,
): (key: Key) => Promise<Result> {
  let waiting: Call<Key, Result>[] = []
  let isRunning = false

  async function run(): Promise<void> {
    if (isRunning) return
    isRunning = true
    while (waiting.length) {
      const calls = waiting
      waiting = []
      try {
        const results = await lookUp(calls.map(({ key }) => key))
        for (const [at, { resolve }] of calls.entries()) resolve(results[at]!)
      } catch (error) {
        for (const { reject } of calls) reject(error)
      }
    }
    isRunning = false
  }

  return (key) =>
    new Promise((resolve, reject) => {
      waiting.push({ key, resolve, reject })
      void run()
    })
}
