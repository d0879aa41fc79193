const MAX_LEVEL = 255

/** Reduces a list of levels to `bars` values: the peak of each stretch. Pads a short list with 0. */
export function downsampleWaveform(levels: readonly number[], bars: number): number[] {
  const width = levels.length / bars
  return Array.from({ length: bars }, (_, bar) => {
    if (width <= 1) return clamp(levels[bar] ?? 0)
    let peak = 0
    const end = Math.floor((bar + 1) * width)
    for (let index = Math.floor(bar * width); index < end; index++)
      peak = Math.max(peak, levels[index] ?? 0)
    return clamp(peak)
  })
}

/** Returns the level of 8-bit samples, from 0 for silence to 255. */
export function levelOf(samples: Uint8Array): number {
  const power = samples.reduce((sum, value) => sum + ((value - 128) / 128) ** 2, 0)
  return clamp(Math.round(Math.sqrt(power / samples.length) * 512))
}

const clamp = (level: number): number => Math.min(MAX_LEVEL, Math.max(0, level))
