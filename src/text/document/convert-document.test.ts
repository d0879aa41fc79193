/*
 * Converts sample documents with and without reading anchors and compares the results, so an
 * anchor that disturbs markup shows up as a difference. Separate cases cover table repair and
 * small inputs with huge output.
 */
import { expect, it } from 'vitest'
import type { MessageFormat } from '@/protocol/types'
import { convertDocument } from './convert-document'
import { repairMarkdownTables } from './repair-markdown-tables'

/**
 * The global flag is shared without trouble because `matchAll` works on a copy and `replace`
 * starts from 0; `test` would carry `lastIndex` over.
 */
const ANCHOR = /<span data-kiv-anchor="(\d+)"><\/span>/g
const PROSE = 'Tea is ready, and the rain has stopped.'

/**
 * The samples put prose inside code, tables and styled blocks, where a mark could break the markup
 * or show as text.
 */
const DOCUMENTS: Record<MessageFormat, string> = {
  md: `# Title\n\n${PROSE} **bold** 😀😀😀\n\n\`\`\`\ncode\n\`\`\`\n\n- one\n- two\n\n| a | b\n| c | d\n\n`,
  adoc: [
    'Title\n-----',
    `${PROSE}\nAnd a link:https://a.example[long\nlabel here] too.`,
    '* one\nwrapped line\n* two',
    `----\ncode\n\n${PROSE}\n----`,
    `[source]\n\n${PROSE}`,
    `|===\n|a\n\n${PROSE}\n|===`,
    'NOTE: Hot.',
    'The term:: its meaning',
    'https://a.example starts a line\n\n',
  ].join('\n\n'),
  html: `<p title="a > b">${PROSE}</p><!-- a > b --><textarea><b></textarea><pre>\ncode</pre>`,
}

it.each(['md', 'adoc', 'html'] as const)(
  'adds reading anchors to %s without changing anything else, wherever they fall',
  async (format) => {
    // Each shift moves the text by three characters, so the anchor offsets fall on different parts
    // of the markup.
    for (let shift = 0; shift < 100; shift += 3) {
      const text = `${'x'.repeat(shift)}\n\n${DOCUMENTS[format].repeat(3)}`
      const plain = await convertDocument({ text, format, anchors: false })
      const { html, lastAnchor } = await convertDocument({ text, format, anchors: true })
      const numbers = Array.from(html.matchAll(ANCHOR), ([, number]) => Number(number))
      expect(html.replace(ANCHOR, '')).toBe(plain.html)
      // No anchor may split an emoji's surrogate pair, land in the title attribute, comment or
      // textarea, or directly follow `<pre>`.
      expect(html).not.toMatch(/[\uD800-\uDBFF]<|(?:a >|<textarea>(?:<b>)?|<pre>)<span/)
      expect(numbers.length).toBeGreaterThan(1)
      // Anchors must be numbered 100, 200, 300 and so on, without gaps or repeats.
      expect(numbers).toEqual(numbers.map((_, at) => 100 * (at + 1)))
      expect(numbers.at(-1)).toBeLessThanOrEqual(lastAnchor)
    }
  },
)

it.each([
  ['text\n|a', 'text\n\n|a\n| --- |'],
  ['| a | b |\n| c | d |', '| a | b |\n| --- | --- |\n| c | d |'],
  ['| a |\n|:-:|', '| a |\n|:-:|'],
  ['```\n|a\n```\n||spoiler||', '```\n|a\n```\n||spoiler||'],
])('repairMarkdownTables turns %j into %j', (text, repaired) => {
  expect(repairMarkdownTables(text)).toBe(repaired)
})

// The link case would repeat a 50,000-character address 12,000 times, about 600 million
// characters.
it.each<[string, MessageFormat, string]>([
  ['a repeated table cell', 'adoc', '|===\n9999999*|a\n|==='],
  [
    'link references',
    'md',
    `[a]: https://a.example/${'a'.repeat(50_000)}\n\n${'[a] '.repeat(12_000)}`,
  ],
  ['padded table rows', 'md', `${'|a'.repeat(250)}\n${'|b\n'.repeat(250)}\n`.repeat(100)],
])('rejects a small document that expands enormously through %s', async (_, format, text) => {
  await expect(convertDocument({ text, format, anchors: true })).rejects.toThrow('size limit')
})
