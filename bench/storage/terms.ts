import { indexTerms } from '@/text/terms'
import { bench } from '../bench'

// Pathological inputs. None yields enough terms to make the scan stop early.
const hostile = {
  'one endless word': 'слово',
  'endless marks on one letter': '\u0301\u0323',
  'accented letters': 'e\u0301\u0323',
  'joined emoji': '👩\u200D👩\u{1F3FD}',
  'nothing but brackets': '[(*_',
  'characters that become sentences': '\uFDFA',
}
const LENGTH = 2_000_000

/** Builds a measure that compares indexing a text with indexing one half as long. */
const measureOf = ([name, piece]: [string, string]) => {
  const text = `e${piece.repeat(LENGTH / piece.length / 2)}`
  const twice = text + text.slice(1)
  return {
    name,
    atMost: 2.5,
    bare: () => void indexTerms(text),
    ours: () => void indexTerms(twice),
  }
}

export default bench({ in: 'chromium', measures: Object.entries(hostile).map(measureOf) })
