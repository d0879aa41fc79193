import { anchorOffsets, anchorSpan } from '../reading-anchors'

/**
 * Inserts a mark for each anchor offset of a text. `positionOf` is called with ascending offsets and
 * must return ascending positions, or undefined to leave an anchor out.
 */
export function insertReadingAnchors(
  text: string,
  positionOf: (offset: number) => number | undefined,
  markOf: (offset: number) => string,
): string {
  const pieces: string[] = []
  let copied = 0
  for (const offset of anchorOffsets(text.length)) {
    const position = positionOf(offset)
    if (position === undefined) continue
    pieces.push(text.slice(copied, position), markOf(offset))
    copied = position
  }
  return pieces.join('') + text.slice(copied)
}

/** Returns the offset at which each line of a text begins. */
export const lineStarts = (text: string): number[] => [
  0,
  ...Array.from(text.matchAll(/\n/g), ({ index }) => index + 1),
]

/** Inserts reading anchors into HTML, each after the last tag that ends before its offset. */
export function anchorHtml(html: string): string {
  const ends = tagEnds(html)
  let position = 0
  let next = ends.next()
  const positionOf = (offset: number): number => {
    for (; !next.done && next.value <= offset + 1; next = ends.next()) position = next.value
    return position
  }
  return insertReadingAnchors(html, positionOf, anchorSpan)
}

/** Elements whose content is read as text, so that a mark inside would not be an element. */
const RAW_TEXT = /^(?:script|style|textarea|title|xmp|iframe|noembed|noframes|plaintext)$/
/** Tags that are followed by a gap between table cells. The parser moves a mark out of such a gap. */
const BEFORE_TABLE_GAP = /^(?:table|\/?(?:thead|tbody|tfoot|tr|colgroup|col)|\/t[dh]|\/caption)$/

/** Yields the position after each tag where an element can be inserted, in one forward scan. */
function* tagEnds(html: string): Generator<number> {
  const endOf = (pattern: RegExp, from: number): number => {
    pattern.lastIndex = from
    return pattern.test(html) ? pattern.lastIndex : Infinity
  }
  const opening = /<(?:!--|(\/?[a-z][^\s/>]*))/gi
  for (let tag; (tag = opening.exec(html));) {
    const name = tag[1]?.toLowerCase() ?? ''
    let end = name ? endOfTag(html, opening.lastIndex) : endOf(/--!?>/g, tag.index + 2)
    if (end < Infinity && RAW_TEXT.test(name)) end = endOf(new RegExp(`</${name}\\s*>`, 'gi'), end)
    if (end === Infinity) return
    // The parser drops a line break only directly after <pre>.
    if (name === 'pre') end = endOf(/\r?\n|/y, end)
    if (!BEFORE_TABLE_GAP.test(name)) yield end
    opening.lastIndex = end
  }
}

/** Returns the position after a tag's ">", skipping quoted attribute values. */
function endOfTag(html: string, from: number): number {
  const stop = />|=\s*(["'])/g
  stop.lastIndex = from
  for (let found; (found = stop.exec(html));) {
    if (!found[1]) return stop.lastIndex
    stop.lastIndex = html.indexOf(found[1], stop.lastIndex) + 1
    if (!stop.lastIndex) break
  }
  return Infinity
}
