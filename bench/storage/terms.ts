import { indexTerms } from '@/text/terms'
import { bench } from '../bench'

// Each grows without limit in one way; none gives so many terms that the scan stops early.
const hostile = {
  'one endless word': 'слово',
  'endless marks on one letter': '\u0301\u0323',
  'accented letters': 'e\u0301\u0323',
  'joined emoji': '👩\u200D👩\u{1F3FD}',
  'nothing but brackets': '[(*_',
  'characters that become sentences': '\uFDFA',
}
const LENGTH = 2_000_000

/** The time for a text twice as long as the bare one. */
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
