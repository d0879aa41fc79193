/** A node of parsed markup, which can be rendered without the source text. */
export type MarkupNode =
  | { type: 'text' | 'code'; value: string }
  | { type: 'br' }
  | { type: 'pre'; value: string; lang?: string }
  | {
      type: 'paragraph' | 'heading' | 'quote' | 'strong' | 'em' | 'strike' | 'spoiler' | 'underline'
      children: MarkupNode[]
    }
  | { type: 'link'; href: string; children: MarkupNode[] }
  | { type: 'list'; ordered: boolean; items: MarkupListItem[] }
  | { type: 'table'; rows: MarkupNode[][][] }

export interface MarkupListItem {
  /** The item's bullet or number as written in the source. */
  marker?: string
  nodes: MarkupNode[]
}

export interface MarkupTree {
  nodes: MarkupNode[]
  /** True if the source uses markup that these nodes cannot fully represent. */
  hasExtended: boolean
}

/**
 * These types begin on a new line in plain text.
 */
const BLOCKS = new Set(['heading', 'table', 'list', 'quote', 'pre', 'paragraph'])

export function nodesToPlainText(nodes: readonly MarkupNode[]): string {
  const pieces: string[] = []
  write(nodes, pieces)
  return pieces.join('')
}

function write(nodes: readonly MarkupNode[], pieces: string[]): void {
  for (const node of nodes) {
    // The comparison with `false` also rules out an empty `pieces`, so the text never starts with
    // an added newline. For a paragraph "a", a list item "b" and a paragraph "d", only the list
    // adds one here, because its item already ends in a newline.
    if (BLOCKS.has(node.type) && pieces.at(-1)?.endsWith('\n') === false) pieces.push('\n')
    writeNode(node, pieces)
  }
}

function writeNode(node: MarkupNode, pieces: string[]): void {
  switch (node.type) {
    case 'text':
    case 'code':
    case 'pre':
      // An empty last piece would hide a preceding newline from the check in `write` and cause a
      // blank line.
      if (node.value) pieces.push(node.value)
      return
    case 'br':
      pieces.push('\n')
      return
    case 'list':
      for (const { marker, nodes } of node.items) {
        if (marker) pieces.push(`${marker} `)
        write(nodes, pieces)
        pieces.push('\n')
      }
      return
    case 'table':
      // Each cell is converted with its own `pieces`, so a block in a cell does not see the text
      // before it and adds no newline at its start.
      for (const row of node.rows) pieces.push(row.map(nodesToPlainText).join(' '), '\n')
      return
    default:
      write(node.children, pieces)
      if (node.type === 'heading') pieces.push('\n')
  }
}
