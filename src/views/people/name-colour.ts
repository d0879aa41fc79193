const PURPLE = '#5F27CD'
const COLOURS = [
  '#FF6B6B',
  '#4ECDC4',
  '#45B7D1',
  '#96CEB4',
  '#FECA57',
  '#FF9FF3',
  '#54A0FF',
  PURPLE,
  '#00D2D3',
  '#FF9F43',
]

/** Returns a readable text colour for a palette colour. All of them are light except purple. */
export const textColourOn = (colour: string): string => (colour === PURPLE ? '#fff' : '#16161d')

/** Picks a palette colour by hashing the text, so it is the same on every device. */
export function colorForName(text: string): string {
  let hash = 0
  for (let at = 0; at < text.length; at++) hash = (hash * 31 + text.charCodeAt(at)) | 0
  return COLOURS[Math.abs(hash) % COLOURS.length] ?? ''
}
