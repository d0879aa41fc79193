const WIDTH_PX = 200
const HEIGHT_PX = 32
/** A bar of 2 px and a gap of 1 px. */
const MIN_STEP_PX = 3
const MAX_BARS = Math.floor(WIDTH_PX / MIN_STEP_PX)
const MAX_RADIUS_PX = 1.5

export const WAVEFORM_VIEW_BOX = `0 0 ${WIDTH_PX} ${HEIGHT_PX}`

/** Drawn for a recording that was sent without a waveform. */
const MADE_UP = Array.from({ length: 50 }, (_, i) =>
  Math.floor(40 + 80 * Math.abs(Math.sin(0.3 * i))),
)

/** Returns the loudness of each bar, from 0 to 255. A long waveform keeps the peaks of its parts. */
export function waveformBars(waveform: readonly number[] | undefined): readonly number[] {
  const values = waveform?.length ? waveform : MADE_UP
  const count = values.length
  if (count <= MAX_BARS) return values
  return Array.from({ length: MAX_BARS }, (_, bar) => {
    const part = values.slice(
      Math.floor((bar * count) / MAX_BARS),
      Math.floor(((bar + 1) * count) / MAX_BARS),
    )
    return part.reduce((peak, value) => Math.max(peak, value), 0)
  })
}

/** Returns an SVG path that draws the bars as rounded rectangles. */
export function waveformPath(bars: readonly number[]): string {
  const step = WIDTH_PX / bars.length
  const width = step - 1
  const radius = Math.min(width / 2, MAX_RADIUS_PX)
  const side = width - 2 * radius
  return bars
    .map((value, bar) => {
      const height = Math.max(2 * radius, 2, (value / 255) * HEIGHT_PX * 0.85)
      const rise = height - 2 * radius
      const corner = (x: number, y: number) => `a${radius} ${radius} 0 0 1 ${x} ${y}`
      return [
        `M${bar * step + radius} ${(HEIGHT_PX - height) / 2}h${side}`,
        `${corner(radius, radius)}v${rise}${corner(-radius, radius)}h${-side}`,
        `${corner(-radius, -radius)}v${-rise}${corner(radius, -radius)}z`,
      ].join('')
    })
    .join('')
}
