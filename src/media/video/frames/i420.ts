/** A video frame as planar YUV 4:2:0: all of Y, then U and V at half the size. */
export interface YuvFrame {
  width: number
  height: number
  data: Uint8Array
}

export interface FrameRenderer {
  readonly kind: 'webgl' | 'cpu'
  /** Skips a frame whose size is odd, or does not match its data. */
  draw(frame: YuvFrame): void
  dispose(): void
}

export interface Plane {
  offset: number
  width: number
  height: number
}

export function i420Layout(
  width: number,
  height: number,
): { planes: readonly [y: Plane, u: Plane, v: Plane]; bytes: number } {
  const luma = width * height
  const half = { width: width >> 1, height: height >> 1 }
  const chroma = half.width * half.height
  return {
    planes: [
      { offset: 0, width, height },
      { offset: luma, ...half },
      { offset: luma + chroma, ...half },
    ],
    bytes: luma + 2 * chroma,
  }
}

export const isDrawableFrame = ({ width, height, data }: YuvFrame): boolean =>
  width > 0 &&
  height > 0 &&
  width % 2 === 0 &&
  height % 2 === 0 &&
  data.length === i420Layout(width, height).bytes

export type YuvMatrix = '601' | '709'

/** HD video is encoded by another standard than older video. */
export const yuvMatrixFor = (height: number): YuvMatrix => (height >= 720 ? '709' : '601')

const WEIGHTS = {
  '601': { red: 0.299, blue: 0.114 },
  '709': { red: 0.2126, blue: 0.0722 },
}

type Row = readonly [y: number, u: number, v: number]

/** The weights of Y, U and V in red, green and blue. */
export function yuvToRgbRows(matrix: YuvMatrix): readonly [red: Row, green: Row, blue: Row] {
  const { red, blue } = WEIGHTS[matrix]
  const green = 1 - red - blue
  return [
    [1, 0, 2 * (1 - red)],
    [1, (-2 * blue * (1 - blue)) / green, (-2 * red * (1 - red)) / green],
    [1, 2 * (1 - blue), 0],
  ]
}

/** What the stored bytes stand for: black is 16 and white 235, and colours lie around 128. */
export const LIMITED_RANGE = { black: 16, lumaSpan: 219, neutral: 128, chromaSpan: 224 }
