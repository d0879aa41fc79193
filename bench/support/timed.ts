/** Returns how many milliseconds the work takes. For measures that exclude their preparation. */
export async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}
