/*
 * Tests parsing and plain-text conversion through the public functions of `parse-markup`. Trees
 * are first reduced to short strings by `sketch` and `sketchNode`, which call each other for
 * nested nodes, so that a table row can hold a source and its expected structure side by side.
 * Separate groups cover inline markup, blocks with the `hasExtended` flag, edge cases of the
 * format argument, and plain text. The last group feeds very long repetitions to both text formats
 * to catch parsing time that grows faster than the input.
 */
import { describe, expect, it } from 'vitest'
import { markupToPlainText, parseMarkup, type MarkupNode } from './parse-markup'

/** Serializes nodes compactly, as in `strong(text)`, with "/" for line breaks. */
function sketch(nodes: readonly MarkupNode[]): string {
  return nodes.map(sketchNode).join('')
}

function sketchNode(node: MarkupNode): string {
  switch (node.type) {
    case 'text':
      return node.value
    case 'br':
      return '/'
    case 'code':
      return `code(${node.value})`
    case 'pre':
      return `pre${node.lang ? `:${node.lang}` : ''}(${node.value})`
    case 'link':
      return `link:${node.href}(${sketch(node.children)})`
    case 'list': {
      // Without a marker the item is just its brackets, which is how the AsciiDoc cases expect it:
      // `ul([a][b])`, against `ul(-[a])` in Markdown.
      const items = node.items.map((item) => `${item.marker ?? ''}[${sketch(item.nodes)}]`)
      return `${node.ordered ? 'ol' : 'ul'}(${items.join('')})`
    }
    case 'table':
      // Brackets enclose a row and pipes separate its cells, so `[a|b][c]` shows rows of unequal
      // length.
      return `table(${node.rows.map((row) => `[${row.map(sketch).join('|')}]`).join('')})`
    default:
      return `${node.type}(${sketch(node.children)})`
  }
}

/**
 * An unknown format yields an empty string here instead of an error, so a mistyped format shows up
 * as a mismatch with the expected sketch.
 */
const sketchOf = (text: string, format: string) => sketch(parseMarkup(text, format)?.nodes ?? [])

describe('inline markup', () => {
  it.each([
    ['**bold** and *soft* and _soft_', 'strong(bold) and em(soft) and em(soft)'],
    ['~~gone~~ ||secret|| `a*b*`', 'strike(gone) spoiler(secret) code(a*b*)'],
    ['**a *b* c**', 'strong(a em(b) c)'],
    ['***both***', 'strong(em(both))'],
    ['a_snake_case_name, 2 * 3 * 4, 5*6*7', 'a_snake_case_name, 2 * 3 * 4, 5*6*7'],
    ['слово_в_слове, _слово_', 'слово_в_слове, em(слово)'],
    ['**open, ``, * a*, *a *', '**open, ``, * a*, *a *'],
    ['[site](https://a.example/b)', 'link:https://a.example/b(site)'],
    ['[**x** y](kiv://join/b)', 'link:kiv://join/b(strong(x) y)'],
    ['[Set](https://a.example/Set_(math)).', 'link:https://a.example/Set_(math)(Set).'],
    [
      '[a](javascript:alert) [b](/c) [d](https://a.example)',
      '[a](javascript:alert) [b](/c) link:https://a.example(d)',
    ],
    ['[https://a.example](https://b.example)', 'link:https://b.example(https://a.example)'],
    ['go to https://a.example/x_y_z.', 'go to link:https://a.example/x_y_z(a.example/x_y_z).'],
  ])('parses Markdown %j', (text, expected) => {
    // Each input is a single line of running text, so the paragraph around it is added here and
    // left out of the table.
    expect(sketchOf(text, 'md')).toBe(`paragraph(${expected})`)
  })

  it.each([
    ['*bold* **b**old _soft_ `code`', 'strong(bold) strong(b)old em(soft) code(code)'],
    ['__init__ and __two words__', '__init__ and em(two words)'],
    [
      'https://a.example/b[the site] kiv://join/b[]',
      'link:https://a.example/b(the site) link:kiv://join/b(join/b)',
    ],
    ['javascript://a[x]', 'javascript://a[x]'],
    ['a image:b.png[sunset] c +', 'a sunset c'],
  ])('parses AsciiDoc %j', (text, expected) => {
    expect(sketchOf(text, 'adoc')).toBe(`paragraph(${expected})`)
  })
})

describe('block markup', () => {
  // The third column is the expected `hasExtended`. It is true where something is lost or
  // simplified, such as an image or a rule line, and also for every heading and table.
  it.each([
    ['one\r\ntwo\n\nthree', 'paragraph(one/two)paragraph(three)', false],
    ['```ts\n**a**\n\n```\nb', 'pre:ts(**a**\n)paragraph(b)', false],
    ['```\nnever closed', 'pre(never closed)', false],
    ['> a\n>b\nc', 'quote(a/b)paragraph(c)', false],
    ['- a\n\n- *b*\n1. c\n2) d', 'ul(-[a]-[em(b)])ol(1.[c]2)[d])', false],
    ['- a\n\nb', 'ul(-[a])paragraph(b)', false],
    ['## Title ##\n# C#', 'heading(Title)heading(C#)', true],
    ['| a | b |\n|---|:-:|\n| | |\n| **c** |', 'table([a|b][strong(c)])', true],
    ['||secret||', 'paragraph(spoiler(secret))', false],
    ['Title\n===\ntext', 'paragraph(Title/text)', true],
    ['a ![sun (x)](b.png "t") c', 'paragraph(a sun (x) c)', true],
    ['[![logo](b.png)](https://a.example)', 'paragraph(link:https://a.example(logo))', true],
  ])('parses Markdown %j', (text, expected, hasExtended) => {
    expect(sketchOf(text, 'md')).toBe(expected)
    expect(parseMarkup(text, 'md')?.hasExtended).toBe(hasExtended)
  })

  it.each([
    ['[source,java]\n----\na\n----\nb', 'pre:java(a)paragraph(b)', false],
    ['----\na', 'pre(a)', false],
    ['____\na\n*b*\n____', 'quote(a/strong(b))', false],
    ['* a\n** b\n\n* c\n. d', 'ul([a][b][c])ol([d])', false],
    ['== Title\n.Name\n...and so on', 'heading(Title)heading(Name)paragraph(...and so on)', true],
    [':toc: left\n[NOTE]\n====\na\n====\ninclude::b[]\nvideo::c.mp4[]', 'paragraph(a)', true],
    ['image::b.png[ sunset ]', 'paragraph(sunset)', true],
    ['|===\n|a |b\n\n2+|c\n|===\nd', 'table([a|b][c])paragraph(d)', true],
    ['|a|b\nc', 'table([a|b])paragraph(c)', true],
  ])('parses AsciiDoc %j', (text, expected, hasExtended) => {
    expect(sketchOf(text, 'adoc')).toBe(expected)
    expect(parseMarkup(text, 'adoc')?.hasExtended).toBe(hasExtended)
  })
})

it('returns an empty tree for empty text, and null for an unknown format', () => {
  expect(parseMarkup('', 'md')).toEqual({ nodes: [], hasExtended: false })
  // Null depends on the format alone: the same empty text gives an empty tree as Markdown.
  expect(parseMarkup('', undefined)).toBeNull()
  // Plain objects inherit a `constructor` property, so looking a format up by name without
  // checking for an own key would find something here.
  expect(parseMarkup('a', 'constructor')).toBeNull()
})

// The expected strings pin down the separators: one newline between blocks, even where the source
// has a blank line, and a space between table cells. Without a format, the text comes back with
// its markup intact.
it.each([
  ['one\n\ntwo', 'md', 'one\ntwo'],
  ['a\n- b\n- **c**\n\nd', 'md', 'a\n- b\n- c\nd'],
  ['# a\n|b|c|\n> d\n```\ne\n```', 'md', 'a\nb c\nd\ne'],
  ['**as written**', undefined, '**as written**'],
])('converts %j to plain text', (text, format, plain) => {
  expect(markupToPlainText(text, format)).toBe(plain)
})

/**
 * Whitespace separates the pieces, so a space within one is written as `·` and a newline as `↵`.
 */
const PIECES = `
[ ] ( ) * _ \` | ~ < > # = - . : ! + ]( ![ ![a]( [a](https:// (a http:// http://a[ http://a( image: image:a[ **a
*a_b __· ||a~~ \`a · -·a· >· ↵ ↵↵ a↵↵ -·a↵ >·a↵ |a↵ \`\`\`↵ #·a↵ *·a↵↵ ----↵ |===↵ [a](https://b·`

// Each piece is a test of its own, so a timeout names the piece responsible, with its spaces and
// newlines still visible as signs.
it.each(PIECES.trim().split(/\s+/))(
  'parses a very long repetition of %s without hanging',
  (sign) => {
    const piece = sign.replaceAll('·', ' ').replaceAll('↵', '\n')
    // `repeat` drops the fraction, so a piece of 3 characters is repeated 66,666 times and the
    // text stays at or just under 200,000 characters.
    const text = piece.repeat(200_000 / piece.length)
    // A parser that rescans from every repetition would exceed the test timeout.
    for (const format of ['md', 'adoc']) {
      // Finding "end" shows that the parser got past the repetition without losing the paragraph
      // after it.
      expect(markupToPlainText(`${text}\n\nend`, format)).toContain('end')
      // Here the repetition sits between an opening `__` and closing signs far away, so searches
      // that succeed only at the end of the line are covered as well.
      expect(markupToPlainText(`__ ${text} ](b) ] __\n\nend`, format)).toContain('end')
    }
  },
)
