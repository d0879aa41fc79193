import type { MarkupNode, MarkupTree } from './nodes'

/**
 * Tries to parse a block that starts at this line, consuming further lines as needed. Returns false
 * if the rule does not apply.
 */
export type BlockRule = (line: string, blocks: BlockParser) => boolean

/** Block-level parser state: the remaining lines and the nodes built so far. */
export class BlockParser {
  readonly nodes: MarkupNode[] = []
  hasExtended = false
  private readonly lines: string[]
  private at = 0
  private paragraph: string[] = []

  constructor(
    text: string,
    readonly inline: (line: string) => MarkupNode[],
  ) {
    this.lines = text.split(/\r?\n/)
  }

  /** Tries the rules in order on each non-blank line. The last rule must accept any line. */
  parse(rules: readonly BlockRule[]): MarkupTree {
    while (this.at < this.lines.length) {
      const line = this.lines[this.at++] ?? ''
      if (isBlank(line)) this.endParagraph()
      else rules.some((rule) => rule(line, this))
    }
    this.endParagraph()
    return { nodes: this.nodes, hasExtended: this.hasExtended }
  }

  /** Whether any line of the whole text matches the predicate. */
  some(fits: (line: string) => boolean): boolean {
    return this.lines.some(fits)
  }

  get next(): string | undefined {
    return this.lines[this.at]
  }

  take(): string | undefined {
    return this.lines[this.at++]
  }

  takeWhile(fits: (line: string) => boolean): string[] {
    const from = this.at
    while (this.at < this.lines.length && fits(this.lines[this.at] ?? '')) this.at++
    return this.lines.slice(from, this.at)
  }

  /**
   * Consumes and returns the lines up to a closing line or the end of the text. The closing line is
   * discarded.
   */
  takeUntil(closes: (line: string) => boolean): string[] {
    const lines = this.takeWhile((line) => !closes(line))
    this.at++
    return lines
  }

  /**
   * Parses the next non-blank line with `read`, consuming it only if the result is not undefined.
   */
  takePastBlanks<T>(read: (line: string) => T | undefined): T | undefined {
    let at = this.at
    while (at < this.lines.length && isBlank(this.lines[at] ?? '')) at++
    const result = read(this.lines[at] ?? '')
    if (result !== undefined) this.at = at + 1
    return result
  }

  add(node: MarkupNode): void {
    this.endParagraph()
    this.nodes.push(node)
  }

  addToParagraph(line: string): void {
    if (!isBlank(line)) this.paragraph.push(line)
  }

  endParagraph(): void {
    if (!this.paragraph.length) return
    this.nodes.push({ type: 'paragraph', children: this.inlineLines(this.paragraph) })
    this.paragraph = []
  }

  addHeading(text: string): void {
    this.hasExtended = true
    this.add({ type: 'heading', children: this.inline(text) })
  }

  addQuote(lines: string[]): void {
    this.add({ type: 'quote', children: this.inlineLines(lines) })
  }

  addCode(lines: string[], lang: string | undefined): void {
    this.add({ type: 'pre', value: lines.join('\n'), ...(lang && { lang }) })
  }

  addTable(rows: string[][]): void {
    this.hasExtended = true
    const filled = rows.filter((cells) => cells.some((cell) => cell))
    if (filled.length) this.add({ type: 'table', rows: filled.map((row) => row.map(this.inline)) })
  }

  private inlineLines(lines: string[]): MarkupNode[] {
    if (lines.length === 1) return this.inline(lines[0] ?? '')
    return lines.flatMap((line, i) =>
      i ? [{ type: 'br' }, ...this.inline(line)] : this.inline(line),
    )
  }
}

export function isBlank(line: string): boolean {
  return !line.trim()
}

export interface ListLine {
  ordered: boolean
  marker?: string
  text: string
}

/**
 * Creates a rule that groups consecutive ordered or unordered items into a list, skipping blank
 * lines.
 */
export function listRule(read: (line: string) => ListLine | undefined): BlockRule {
  return (line, blocks) => {
    const first = read(line)
    if (!first) return false
    const readNext = (next: string) => {
      const item = read(next)
      return item?.ordered === first.ordered ? item : undefined
    }
    const items = []
    for (let item: ListLine | undefined = first; item; item = blocks.takePastBlanks(readNext)) {
      const { marker, text } = item
      items.push({ ...(marker && { marker }), nodes: blocks.inline(text) })
    }
    blocks.add({ type: 'list', ordered: first.ordered, items })
    return true
  }
}
