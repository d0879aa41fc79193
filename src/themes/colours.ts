/** Mixing and contrast of "#rrggbb" colours, in lower case. */

export type Channels = readonly [red: number, green: number, blue: number]

export function channelsOf(colour: string): Channels {
  if (!/^#[\da-f]{6}$/.test(colour)) throw new Error(`не hex-цвет: ${colour}`)
  const channel = (start: number) => Number.parseInt(colour.slice(start, start + 2), 16)
  return [channel(1), channel(3), channel(5)]
}

/** Returns the channels as CSS expects them inside `rgba()`. */
export const rgbTriple = (colour: string): string => channelsOf(colour).join(', ')

/** Returns `from`, moved towards `to` by a fraction from 0 to 1. */
export function mix(from: string, to: string, fraction: number): string {
  const target = channelsOf(to)
  const mixed = channelsOf(from).map((channel, index) =>
    Math.round(channel + (target[index]! - channel) * fraction)
      .toString(16)
      .padStart(2, '0'),
  )
  return `#${mixed.join('')}`
}

/** Returns a colour's relative luminance as WCAG 2.0 defines it, from 0 to 1. */
export function relativeLuminance(colour: string): number {
  const [red, green, blue] = channelsOf(colour).map((channel) => {
    const value = channel / 255
    return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
  }) as [number, number, number] // map() forgets the length
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** Returns the contrast of two colours as WCAG 2.0 defines it, from 1 to 21. */
export function contrastRatio(one: string, other: string): number {
  const luminances = [relativeLuminance(one), relativeLuminance(other)]
  return (Math.max(...luminances) + 0.05) / (Math.min(...luminances) + 0.05)
}

/** Returns black or white, whichever is more legible on the colour. */
export const bestContrast = (colour: string): string =>
  contrastRatio(colour, '#000000') >= contrastRatio(colour, '#ffffff') ? '#000000' : '#ffffff'

/** Returns black or white by perceived brightness, as Ionic chooses the text of its buttons. */
export function brightnessContrast(colour: string): string {
  const [red, green, blue] = channelsOf(colour)
  return (299 * red + 587 * green + 114 * blue) / 1000 >= 128 ? '#000000' : '#ffffff'
}
