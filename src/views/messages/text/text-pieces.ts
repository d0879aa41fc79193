import { snippetParts, type TextRange } from '@/search/match'
import { iterateLinkParts, type LinkPart } from '@/text/links'
import { anchorOffsets, characterBoundary } from '@/text/reading-anchors'

export type TextPiece =
  | LinkPart
  | { type: 'hit'; value: string }
  | { type: 'anchor'; value: number }

export interface TextMarks {
  /** The offset of the text within the message. Hits and anchors count from the message's start. */
  start: number
  hits: readonly TextRange[]
  /** Whether to place reading anchors. A message with search hits gets none. */
  anchors: boolean
}

/** Splits plain text into links, search hits, reading anchors and the text between them. */
export function textPieces(text: string, marks: TextMarks): TextPiece[] {
  const end = marks.start + text.length
  const hits = marks.hits.filter((hit) => hit.start >= marks.start && hit.end <= end)
  const pieces: TextPiece[] = []
  let { start } = marks
  for (const part of iterateLinkParts(text)) {
    if (part.type === 'url') pieces.push(part)
    else if (marks.hits.length) pieces.push(...withHits(part.value, start, hits))
    else if (marks.anchors) pieces.push(...withAnchors(part.value, start))
    else pieces.push(part)
    start += part.value.length
  }
  return pieces
}

function withHits(text: string, start: number, hits: readonly TextRange[]): TextPiece[] {
  const ranges = hits
    .filter((hit) => hit.start >= start && hit.end <= start + text.length)
    .map((hit) => ({ start: hit.start - start, end: hit.end - start }))
  return snippetParts({ text, ranges }).map(({ text: value, hit }) =>
    hit ? { type: 'hit', value } : { type: 'text', value },
  )
}

function* withAnchors(text: string, start: number): Generator<TextPiece> {
  let copied = 0
  for (const offset of anchorOffsets(start + text.length, start)) {
    const cut = characterBoundary(text, offset - start)
    yield { type: 'text', value: text.slice(copied, cut) }
    yield { type: 'anchor', value: offset }
    copied = cut
  }
  yield { type: 'text', value: text.slice(copied) }
}
