/**
 * Copies text line by line and gathers each run of lines that begin with a single pipe. A run
 * without a delimiter row gets one after its first line. Lines inside ``` fences pass unchanged.
 */
const FENCE = /^\s*```/
const PIPE_ROW = /^\s{0,3}\|(?!\|)/
const DELIMITER_ROW = /^[\s:|-]+$/

/** Adds the delimiter row that people often leave out of a Markdown table. */
export function repairMarkdownTables(text: string): string {
  const lines = text.split('\n')
  const repaired: string[] = []
  let isInFence = false
  for (let at = 0; at < lines.length;) {
    const first = lines[at++]!
    if (FENCE.test(first)) isInFence = !isInFence
    if (isInFence || !PIPE_ROW.test(first)) {
      repaired.push(first)
      continue
    }
    const rows = [first]
    while (PIPE_ROW.test(lines[at] ?? '')) rows.push(lines[at++]!)
    if (!rows.some((row) => DELIMITER_ROW.test(row))) {
      // A blank line keeps the table from continuing the paragraph above it.
      if (repaired.at(-1)?.trim()) repaired.push('')
      const columns = first
        .trim()
        .replace(/^\||\|$/g, '')
        .split('|').length
      // A first row `| a | b |` loses its outer pipes, splits into 2 cells and gets `| --- | ---
      // |`.
      rows.splice(1, 0, `|${' --- |'.repeat(columns)}`)
    }
    repaired.push(rows.join('\n'))
  }
  return repaired.join('\n')
}
