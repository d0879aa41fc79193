/** A code point with its variation selectors, skin tones and zero-width-joined successors. */
const EMOJI_SEQUENCE = /^.(?:\uFE0F|[\u{1F3FB}-\u{1F3FF}]|\u200D.)*/su

/** Kept, because making one takes far longer than using it. */
let segmenter: Intl.Segmenter | undefined

/** Returns the first visible character of the trimmed text, or undefined if the text is blank. */
export function firstGrapheme(text: string): string | undefined {
  const trimmed = text.trim()
  // Older browsers have no segmenter.
  if (!('Segmenter' in Intl)) return EMOJI_SEQUENCE.exec(trimmed)?.[0]
  segmenter ??= new Intl.Segmenter()
  return segmenter.segment(trimmed).containing(0)?.segment
}
