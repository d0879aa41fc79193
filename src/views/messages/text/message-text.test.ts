/*
 * Checks where `messageText` cuts long markup, and how `textPieces` splits plain text around hits,
 * links and anchors.
 */
import { expect, it } from 'vitest'
import { nodesToPlainText } from '@/text/markup/nodes'
import { messageText } from './message-text'
import { textPieces } from './text-pieces'

it('keeps a spoiler hidden when the collapsed text ends inside it', () => {
  // The 2090 letters, a space and "the butle" make 2100 drawn characters; the bars around the
  // spoiler do not count.
  const content = `${'a'.repeat(2090)} ||the butler did it|| ${'b'.repeat(50)}`
  expect(messageText('m', content, 'md').tree(true)).toMatchObject({
    isCut: true,
    nodes: [{ children: [{}, { type: 'spoiler', children: [{ value: 'the butle' }] }] }],
  })
})

it('shows nothing of a spoiler that is too long to parse to its end', () => {
  // These 140,000 characters exceed `MAX_CHARS`, so the source ends before the opening bars.
  const { nodes, isCut } = messageText('m', `Who? ||${'butler '.repeat(20_000)}||`, 'md').tree(
    true,
  )!
  expect([nodesToPlainText(nodes), isCut]).toEqual(['Who? ', true])
})

it('cuts a table whose grid would have millions of cells', () => {
  // Padding 2000 short rows to 2000 columns would give 4 million cells.
  const content = `${'|a'.repeat(2000)}\n${'|b\n'.repeat(2000)}`
  const { nodes, isCut } = messageText('m', content, 'md').tree(false)!
  expect([isCut, nodesToPlainText(nodes)]).toEqual([true, `${'a '.repeat(1999)}a\n`])
})

it('marks search hits outside links, and only if the whole text matches the query', () => {
  const text = messageText('m', 'Tea at https://tea.example for teachers', undefined)
  const marked = (query: string) =>
    textPieces(text.content, { start: 0, hits: text.hits(query), anchors: false })
      .filter(({ type }) => type === 'hit')
      .map(({ value }) => value)
  // The link's own "tea" stays unmarked, and "coffee" occurs nowhere, so the second query marks
  // nothing.
  expect(['tea', 'tea coffee', ' '].map(marked)).toEqual([['Tea', 'teachers'], [], []])
})

it('numbers anchors from the start of the message and never splits an emoji', () => {
  // Offset 200 falls between the emoji's two UTF-16 units, so the cut moves behind it while the
  // anchor keeps its number.
  expect(textPieces('a😀b', { start: 198, hits: [], anchors: true })).toEqual([
    { type: 'text', value: 'a😀' },
    { type: 'anchor', value: 200 },
    { type: 'text', value: 'b' },
  ])
})
