/*
 * Checks which markup family wins for short drafts, and that hostile repetition does not make
 * detection slow.
 */
import { expect, it } from 'vitest'
import { detectComposerFormat } from './detect-composer-format'

// "**bold**" above "----" scores 2 for both Markdown and AsciiDoc; the tie goes to Markdown, which
// is listed first.
it.each([
  [' \n', undefined],
  ['2 * 3 ** 4, a || b, [x](y) and <table>t</table>', undefined],
  ['**bold**\n----', 'md'],
  ['- yes', 'md'],
  ['* item', 'md'],
  ['a | b\n:--- | ---:', 'md'],
  ['[] [a[b](https://a.example/x)', 'md'],
  ['[](https://a.example) [a](https:) [a\n](https://b) [a](https://b c)', undefined],
  ['= Title\n\n* item', 'adoc'],
  ['. first', 'adoc'],
  ['image::tea.png[Tea]', 'adoc'],
  ['see https://a.example[this page]', 'adoc'],
  ['https://a.example [note]', undefined],
  ['<B class="x">bold</b>', 'html'],
  ['</b> <b>open <br></i>', undefined],
])('detects the format of %j as %s', (text, format) => {
  expect(detectComposerFormat(text)).toBe(format)
})

it.each(['[', '[a](http:', 'http://', 'http://a[ ', '<b ', '<b>', '</b ', ' ', '\n', '1', '---|'])(
  'finishes on a megabyte of %j, which a quadratic search would not',
  (piece) => {
    // The final "x" keeps repeated "---|" from matching as a table separator row.
    expect(detectComposerFormat(`${piece.repeat(1_000_000 / piece.length)}x`)).toBeUndefined()
  },
)
