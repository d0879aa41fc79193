import { cutText } from '../cut-text'
import type { MarkupListItem, MarkupNode } from './nodes'

export interface TreeLimits {
  /** The most nodes to keep. List items and table cells, even missing ones, count as nodes. */
  nodes: number
  chars: number
}

interface Budget extends TreeLimits {
  isCut: boolean
}

/** Returns the beginning of a markup tree that fits the limits, and whether anything was left out. */
export function cutTree(
  nodes: readonly MarkupNode[],
  limits: TreeLimits,
): { nodes: MarkupNode[]; isCut: boolean } {
  const budget = { ...limits, isCut: false }
  return { nodes: cutNodes(nodes, budget), isCut: budget.isCut }
}

function spend(budget: Budget, nodes: number): boolean {
  budget.isCut ||= nodes > budget.nodes
  budget.nodes -= nodes
  return !budget.isCut
}

function cutEach<Item>(items: readonly Item[], budget: Budget, cut: (item: Item) => Item): Item[] {
  const kept: Item[] = []
  for (const item of items) {
    if (!spend(budget, 1)) break
    kept.push(cut(item))
  }
  return kept
}

const cutNodes = (nodes: readonly MarkupNode[], budget: Budget): MarkupNode[] =>
  cutEach(nodes, budget, (node) => cutNode(node, budget))

function cutNode(node: MarkupNode, budget: Budget): MarkupNode {
  switch (node.type) {
    case 'br':
      return node
    case 'text':
    case 'code':
    case 'pre':
      return { ...node, value: cutValue(node.value, budget) }
    case 'list':
      return { ...node, items: cutEach(node.items, budget, (item) => cutItem(item, budget)) }
    case 'table':
      return { ...node, rows: cutRows(node.rows, budget) }
    default:
      return { ...node, children: cutNodes(node.children, budget) }
  }
}

function cutValue(value: string, budget: Budget): string {
  const kept = cutText(value, budget.chars)
  budget.chars -= kept.length
  budget.isCut ||= kept.length < value.length
  return kept
}

const cutItem = ({ marker, nodes }: MarkupListItem, budget: Budget): MarkupListItem => ({
  ...(marker && { marker: cutValue(marker, budget) }),
  nodes: cutNodes(nodes, budget),
})

/** A table is drawn as a full grid, so a wide row also adds empty cells to all other rows. */
function cutRows(rows: readonly MarkupNode[][][], budget: Budget): MarkupNode[][][] {
  const kept: MarkupNode[][][] = []
  let columns = 0
  for (const row of rows) {
    const wider = row.length - columns
    if (!spend(budget, 1 + (wider > 0 ? wider * kept.length : -wider))) break
    kept.push(cutEach(row, budget, (cell) => cutNodes(cell, budget)))
    columns = Math.max(columns, row.length)
  }
  return kept
}
