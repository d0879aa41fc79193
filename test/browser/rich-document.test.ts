/*
 * Feeds hostile or oversized documents to the sanitiser and the renderer and compares the
 * resulting HTML. Small cases must give the same output from sanitizeRichHtml alone and from the
 * whole of renderRichDocument. The larger ones check limits on elements, text and table spans, and
 * the last test checks that an aborted conversion leaves the next one working.
 */
import { expect, it } from 'vitest'
import { renderRichDocument } from '@/text/document/render-rich-document'
import { sanitizeRichHtml } from '@/text/document/sanitize-rich-html'

const PNG = '<img src="data:image/png;base64,AAAA">'
const TABLE =
  '<table><tbody><tr><td colspan="2" rowspan="3" lang="he" dir="rtl">a</td></tr></tbody></table>'

// Text that merely resembles an attribute or a handler survives, such as "Online = 2". Links with
// a script or relative address keep their text but lose the href.
it.each([
  [PNG, PNG],
  ['<p onclick="a()" title="b one=1">c Online = 2</p>', '<p title="b one=1">c Online = 2</p>'],
  [TABLE, TABLE],
  [
    '<ol start="3"><li>a &lt;b&gt; &amp;amp;</li></ol>',
    '<ol start="3"><li>a &lt;b&gt; &amp;amp;</li></ol>',
  ],
  ['<img src="data:image/svg+xml;base64,AAAA">', '<img>'],
  ['<a href=" javascript:a()" target="_top" style="top:0" id="a">a</a>', '<a>a</a>'],
  ['<a href="/profile">a</a>', '<a>a</a>'],
  ['<p><svg><text>a</text></svg><iframe>b</iframe><button>c</button></p>', '<p>c</p>'],
  [
    '<div data-kiv-anchor="0"></div><span data-kiv-anchor="100"></span>',
    '<div></div><span></span>',
  ],
])('sanitises %s to %s, with and without the bounding pass', async (html, clean) => {
  expect(sanitizeRichHtml(html, 0)).toBe(clean)
  expect((await renderRichDocument(html, 'html')).html).toBe(clean)
})

/**
 * The HTML parser reopens unclosed formatting tags in each new paragraph, so 500 tags and 5000
 * paragraphs could grow to 2.5 million elements. The titles differ because the parser reopens at
 * most three identical tags.
 */
const unclosed = Array.from({ length: 500 }, (_, at) => `<b title=${at}>`).join('')

it.each([
  ['unclosed formatting tags', `<p>${unclosed}${'<p>x'.repeat(5000)}`],
  ['tags that reopen once a wrapper is removed', `<p>${unclosed}<button>${'<p>x'.repeat(5000)}`],
  [
    'a reopened link with a huge title',
    `<p><a title=${'a'.repeat(100_000)}>${'<p>x'.repeat(5000)}`,
  ],
  ['a flood of elements', '<br>'.repeat(120_000)],
])('bounds the size of a document made of %s', async (_, text) => {
  const { html } = await renderRichDocument(text, 'html')
  // The output is parsed again because reopening happens in the parser, where short markup can
  // still become a huge tree.
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  expect(body.querySelectorAll('*').length).toBeLessThan(110_000)
  expect(html.length).toBeLessThan(17_000_000)
})

it('drops the spans of cells that would cover millions of others', async () => {
  // Each cell would cover 1000 times 60000 places, so 50 of them claim three billion.
  const cells = '<td colspan="1000" rowspan="60000">a</td>'.repeat(50)
  const { html } = await renderRichDocument(`<table><tr>${cells}</tr></table>`, 'html')
  expect(html.match(/<td>a/g)).toHaveLength(50)
})

it('cancels a running conversion, and converts the next document normally', async () => {
  const closing = new AbortController()
  // Left unawaited so that the abort reaches it while it is still pending.
  const endless = renderRichDocument(
    '[cols="99999"]\n|===\n|a\n|===\n\n'.repeat(999),
    'adoc',
    closing,
  )
  closing.abort()
  await expect(endless).rejects.toThrow('cancelled')
  const { html } = await renderRichDocument('*Tea* kiv://join/a', 'md')
  expect(html).toBe('<p><em>Tea</em> <a href="kiv://join/a">kiv://join/a</a></p>\n')
})
