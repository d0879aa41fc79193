import type { Size } from '@/files/describe/probes/drawing'

const MAX: Size = { width: 280, height: 360 }
const UNKNOWN_SIZE: Size = { width: 280, height: 158 }
const CAPTION_WIDTH = 200

/** The space that a picture or video takes in a message. */
export interface MediaBox extends Size {
  /** The size of the media itself. It is narrower than the box if that is letterboxed. */
  shown: Size
  isLetterboxed: boolean
}

/** What else is in the message. Captions and other files make narrow media letterboxed. */
export interface MediaBoxOptions {
  withCaption: boolean
  stretchToRow: boolean
}

export function mediaBoxOf(
  source: Size = UNKNOWN_SIZE,
  { withCaption, stretchToRow }: MediaBoxOptions,
): MediaBox {
  const scale = Math.min(MAX.width / source.width, MAX.height / source.height, 1)
  const fit = (side: number) => Math.max(1, Math.round(side * scale))
  const fitted = { width: fit(source.width), height: fit(source.height) }
  const isCropped = fitted.height === MAX.height && source.width >= MAX.width
  const shown = isCropped ? MAX : fitted
  const leastWidth = stretchToRow ? MAX.width : withCaption ? CAPTION_WIDTH : 0
  const width = Math.max(shown.width, leastWidth)
  return { width, height: shown.height, shown, isLetterboxed: shown.width < width }
}
