/** How many lines are read to guess the delimiter. */
const DELIMITER_SNIFF_LINES = 100

/**
 * Reads a table row by row, so that a long one need not be read to its end. Fields can be quoted, and
 * quotes inside them doubled. An unclosed quote runs to the end of the text.
 */
export function* delimitedRows(text: string, delimiter: string): Generator<string[], void> {
  const special = new Set(`"\r\n${delimiter}`)
  let row: string[] = []
  let field = ''
  let isQuoted = false
  for (let at = 0; at < text.length; at++) {
    const start = at
    if (isQuoted) {
      at = text.indexOf('"', at)
      if (at < 0) at = text.length
      field += text.slice(start, at)
      isQuoted = text[at + 1] === '"'
      if (isQuoted) field += text[++at]
      continue
    }
    while (at < text.length && !special.has(text[at]!)) at++
    field += text.slice(start, at)
    const char = text[at]
    if (char === '"') {
      if (field) field += char
      else isQuoted = true
    } else if (char === delimiter || char === '\n') {
      row.push(field)
      field = ''
      if (char === delimiter) continue
      yield row
      row = []
    }
  }
  if (field || row.length) yield [...row, field]
}

export const parseDelimited = (text: string, delimiter: string): string[][] => [
  ...delimitedRows(text, delimiter),
]

/** Guesses the delimiter that splits most rows into the same, largest number of fields. */
export function sniffDelimiter(text: string, fallback: string): string {
  const sample = text.split('\n', DELIMITER_SNIFF_LINES).join('\n')
  let best = { delimiter: fallback, fields: 1, rows: 0 }
  for (const delimiter of [',', ';', '\t']) {
    const { fields, rows } = commonWidth(parseDelimited(sample, delimiter))
    if (fields > best.fields || (fields > 1 && fields === best.fields && rows > best.rows))
      best = { delimiter, fields, rows }
  }
  return best.delimiter
}

/** Returns the most common number of fields, the larger one in a tie, and how many rows have it. */
function commonWidth(table: readonly string[][]): { fields: number; rows: number } {
  const counts = new Map<number, number>()
  for (const { length } of table) counts.set(length, (counts.get(length) ?? 0) + 1)
  let common = { fields: 0, rows: 0 }
  for (const [fields, rows] of counts)
    if (rows > common.rows || (rows === common.rows && fields > common.fields))
      common = { fields, rows }
  return common
}
