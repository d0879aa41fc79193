/** Does the measured work once. May answer its own figure, so that preparation does not count. */
type Work = (relay: string) => void | number | Promise<void | number>

export interface Measure {
  name: string
  /** The least that the work takes, measured in the same run. Without it, `atMost` limits the figure itself. */
  bare?: Work
  ours: Work
  /** So many times the bare figure, or so many units. */
  atMost: number
  /** Unit of the figures: "ms" unless told otherwise. */
  unit?: string
}

export interface Bench {
  /**
   * In Chromium the module is part of a built page with a database on disk, beside the app at "/".
   * It is loaded once, so what stands at module level can serve all runs.
   */
  in: 'chromium' | 'node'
  measures: Measure[]
}

export const bench = (definition: Bench) => ({
  ...definition,

  /** One run of a measure's side. */
  async run(measure: number, side: 'bare' | 'ours', relay: string): Promise<number> {
    const work = definition.measures[measure]?.[side]
    const start = performance.now()
    return (await work?.(relay)) ?? performance.now() - start
  },
})
