/*
 * Turns a parsed markup tree into Vue nodes by recursion: `renderNode` picks an element or
 * component by node type, and children go back through `renderNodes`. Lists and tables have their
 * own builders, which render items and cells the same way.
 */
import { h, type VNode } from 'vue'
import type { MarkupListItem, MarkupNode } from '@/text/markup/nodes'
import { passWheelThrough } from './pass-wheel-through'
import SpoilerText from './SpoilerText.vue'
import TextLink from './TextLink.vue'

/**
 * Node types without a case of their own in `renderNode` are looked up here.
 */
const TAGS = {
  paragraph: 'p',
  quote: 'blockquote',
  strong: 'strong',
  em: 'em',
  underline: 'u',
  strike: 's',
}

/** The attributes of a box that scrolls sideways, also with the keyboard. */
const SIDEWAYS = { class: 'sideways', tabindex: 0, onWheel: passWheelThrough }

/** Builds the elements for a markup tree. The sender's text only ever becomes text nodes. */
export const renderNodes = (nodes: readonly MarkupNode[]): (VNode | string)[] =>
  nodes.map(renderNode)

function renderNode(node: MarkupNode): VNode | string {
  switch (node.type) {
    case 'text':
      return node.value
    case 'br':
      return h('br')
    case 'code':
      return h('code', node.value)
    case 'pre':
      return h('pre', { ...SIDEWAYS, 'data-lang': node.lang }, node.value)
    case 'link':
      // A component gets its children as a slot function, which Vue calls while that component
      // renders.
      return h(TextLink, { href: node.href }, () => renderNodes(node.children))
    case 'spoiler':
      return h(SpoilerText, () => renderNodes(node.children))
    case 'heading':
      return h('div', { class: 'heading' }, renderNodes(node.children))
    case 'list':
      return renderList(node.ordered, node.items)
    case 'table':
      return renderTable(node.rows)
    default:
      return h(TAGS[node.type], renderNodes(node.children))
  }
}

function renderList(ordered: boolean, items: readonly MarkupListItem[]): VNode {
  const item = ({ marker, nodes }: MarkupListItem) =>
    h('li', marker ? [h('span', `${marker} `), h('span', renderNodes(nodes))] : renderNodes(nodes))
  // A single item with a marker is enough to give the whole list the class.
  const marked = items.some(({ marker }) => marker)
  return h(ordered ? 'ol' : 'ul', { class: { marked } }, items.map(item))
}

function renderTable(rows: readonly MarkupNode[][][]): VNode {
  // The longest row sets the width, and shorter ones are filled with empty cells: rows of 3 and 1
  // cells both get 3.
  const length = Math.max(1, ...rows.map((cells) => cells.length))
  const row = (cells: MarkupNode[][], at: number) =>
    h(
      'tr',
      Array.from({ length }, (_, column) => h(at ? 'td' : 'th', renderNodes(cells[column] ?? []))),
    )
  return h('div', { ...SIDEWAYS }, h('table', h('tbody', rows.map(row))))
}
