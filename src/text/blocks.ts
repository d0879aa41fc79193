import type { MarkupNode, MarkupTree } from './nodes'

/** Looks at a line and turns it, with what belongs to it below, into a block; false when it is another's. */
export type BlockRule = (line: string, blocks: Blocks) => boolean

/** A text's lines on their way into blocks. */
export class Blocks {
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

  /** Offers every line that is not blank to the rules in their order; the last one takes any. */
  parse(rules: readonly BlockRule[]): MarkupTree {
    while (this.at < this.lines.length) {
      const line = this.lines[this.at++] ?? ''
      if (isBlank(line)) this.endParagraph()
      else rules.some((rule) => rule(line, this))
    }
    this.endParagraph()
    return { nodes: this.nodes, hasExtended: this.hasExtended }
  }

  /** Tells whether any line of the whole text fits. */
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

  /** The lines up to the closing one, which goes too, or up to the text's end. */
  takeUntil(closes: (line: string) => boolean): string[] {
    const lines = this.takeWhile((line) => !closes(line))
    this.at++
    return lines
  }

  /** The next line that is not blank, as `read` sees it; taken only when `read` knows it. */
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

/** Items of one kind in a row, blank lines between them passed over. */
export function list(read: (line: string) => ListLine | undefined): BlockRule {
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
