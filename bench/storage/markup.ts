import { parseMarkup } from '@/text/markup/parse-markup'
import { splitLinks } from '@/text/links'
import { bench, type Measure } from '../bench'

const CHARS = 100_000
const ROUNDS = 5

/** Fragments that, when repeated, make a naive parser rescan the text from each occurrence. */
const HOSTILE = {
  brackets: ['[', '](', '![a](', '[a](https://'],
  stars: ['*', '**a', '*a_b', '_ '],
  links: ['http://', 'http://a(', 'https://a.example/b) '],
  blocks: ['- a\n', '> a\n\n', '|a\n', 'a\n\n'],
}

/**
 * Doubling the text should about double the time. A quadratic parser would take four times as long.
 */
const measures = Object.entries(HOSTILE).map(([name, pieces]): Measure => ({
  name: `hostile ${name}, against half the text`,
  atMost: 2.5,
  bare: () => parse(pieces, CHARS / 2),
  ours: () => parse(pieces, CHARS),
}))

export default bench({ in: 'chromium', measures })

function parse(pieces: string[], chars: number): number {
  const texts = pieces.map((piece) => piece.repeat(chars / piece.length))
  const start = performance.now()
  for (let round = 0; round < ROUNDS; round++) {
    for (const text of texts) {
      splitLinks(text)
      for (const format of ['md', 'adoc', 'html']) parseMarkup(text, format)
    }
  }
  return performance.now() - start
}
