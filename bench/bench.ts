/** Runs the measured work once. May return its own figure, to exclude setup time. */
type Work = (relay: string) => void | number | Promise<void | number>

export interface Measure {
  name: string
  /**
   * Baseline: the unavoidable minimum of the work, measured in the same run. Without a baseline,
   * `atMost` is an absolute limit.
   */
  bare?: Work
  ours: Work
  /** The limit: a multiple of the baseline, or a value in `unit` if there is no baseline. */
  atMost: number
  /** Unit of the figures. Defaults to "ms". */
  unit?: string
}

export interface Bench {
  /**
   * Where the benchmark runs. In Chromium it is part of a built page with an on-disk database, and
   * the app is served at "/". The module is loaded once, so all runs share its top-level setup.
   */
  in: 'chromium' | 'node'
  measures: Measure[]
  /** Stops what a Node benchmark has started. */
  close?: () => Promise<void>
}

export const bench = (definition: Bench) => ({
  ...definition,

  /** Runs the baseline or our implementation of one measure once, and returns the figure. */
  async run(measure: number, side: 'bare' | 'ours', relay: string): Promise<number> {
    const work = definition.measures[measure]?.[side]
    const start = performance.now()
    return (await work?.(relay)) ?? performance.now() - start
  },
})
