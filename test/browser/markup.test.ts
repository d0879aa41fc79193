/*
 * Feeds HTML strings to the parser and compares the node tree with literals. The later tests cover
 * input that could do harm in a live page: script links, active content, sizes that invite
 * quadratic work and names that shadow DOM properties.
 */
import { expect, it } from 'vitest'
import { sleep } from '@/base/sleep'
import { markupToPlainText, parseMarkup, type MarkupNode } from '@/text/markup/parse-markup'

const nodesOf = (html: string) => parseMarkup(html, 'html')?.nodes

const text = (value: string): MarkupNode => ({ type: 'text', value })
const br: MarkupNode = { type: 'br' }

// Whitespace collapses and a block boundary becomes one br, while a br at the end of a block adds
// nothing. An empty list item vanishes, and pre loses its first and trailing newlines but keeps
// its indent. A bare address becomes a link labelled without its scheme, its final full stop left
// outside.
it.each<[html: string, nodes: MarkupNode[], hasExtended: boolean]>([
  [
    '<b>a</b> <i>b</i><u>c</u><del>d</del><b></b>',
    [
      { type: 'strong', children: [text('a')] },
      text(' '),
      { type: 'em', children: [text('b')] },
      { type: 'underline', children: [text('c')] },
      { type: 'strike', children: [text('d')] },
    ],
    false,
  ],
  ['\n <p>a\n  b</p>\n<div>c<br></div> ', [text('a b'), br, text('c')], false],
  ['<blockquote>a</blockquote>', [{ type: 'quote', children: [text('a')] }], false],
  [
    '<ol><li>a</li><li> </li><li><code>b</code></li></ol>',
    [
      {
        type: 'list',
        ordered: true,
        items: [{ nodes: [text('a')] }, { nodes: [{ type: 'code', value: 'b' }] }],
      },
    ],
    false,
  ],
  [
    '<pre><code class="x language-ts">\n  a\n\n</code></pre>',
    [{ type: 'pre', value: '  a', lang: 'ts' }],
    false,
  ],
  [
    '<a href="https://a.example">https://b.example</a>',
    [{ type: 'link', href: 'https://a.example', children: [text('https://b.example')] }],
    false,
  ],
  [
    'https://a.example/b.',
    [{ type: 'link', href: 'https://a.example/b', children: [text('a.example/b')] }, text('.')],
    false,
  ],
  [
    '<h1>Title</h1>a<span> </span><font color="red">b</font>',
    [text('Title'), br, text('a'), text(' '), text('b')],
    true,
  ],
  [
    'a<script>b</script><style>c</style><svg><text>d</text></svg><template>e</template>',
    [text('a')],
    true,
  ],
])('parses the HTML %s', (html, nodes, hasExtended) => {
  expect(parseMarkup(html, 'html')).toEqual({ nodes, hasExtended })
})

// The entity decodes to a newline, which URL parsers strip, so that href would still run as
// javascript. The last two have no scheme and would resolve against the page.
it.each([
  'javascript:alert(1)',
  ' javascript:alert(1)',
  'java&#10;script:alert(1)',
  'data:text/html,a',
  '//a.example',
  '/settings',
])('does not create a link for the href %j', (href) => {
  expect(nodesOf(`<a href="${href}">a</a>`)).toEqual([text('a')])
})

it('runs no script and loads no resource while parsing HTML', async () => {
  // The script sets the flag on its parent as well, so a run inside a child frame would show here
  // too.
  const outcome = globalThis as { markupRan?: boolean }
  const address = `${location.origin}/loaded-by-markup`
  const loads = ['img src', 'iframe src', 'link rel=stylesheet href', 'video src', 'script src']
  // Each closing tag ends an element that would otherwise swallow the markup after it as its own
  // content.
  const html = [
    '<script>parent.markupRan = globalThis.markupRan = true</script>',
    '<img src="data:," onerror="parent.markupRan = true"><svg onload="parent.markupRan = true">',
    ...loads.map((attribute, i) => `<${attribute}="${address}-${i}"></iframe></video></script>`),
    `<style>@import "${address}"; body { background: url(${address}) }</style><b>words</b>`,
  ].join('')
  expect(markupToPlainText(html, 'html')).toBe('words')
  // Error events and fetches come after parsing returns, so checking at once would prove nothing.
  await sleep(300)
  const loaded = performance.getEntriesByType('resource').map((entry) => entry.name)
  expect(loaded.filter((name) => name.startsWith(address))).toEqual([])
  expect(outcome.markupRan).toBeUndefined()
})

/**
 * The attributes differ because HTML parsers keep at most three identical open formatting
 * elements. With these 10,000 all open, each of the 50,000 paragraphs would reopen every one, some
 * 500 million elements.
 */
const styles = Array.from({ length: 5_000 }, (_, i) => `<b a=${i}><code class=a${i}>`).join('')

it.each([
  ['unclosed inline tags', `<p>${styles}${'<p>a'.repeat(50_000)}`],
  ['unclosed blocks', `${'<div>'.repeat(100_000)}a`],
  ['unclosed tables', '<table><div>'.repeat(50_000)],
  ['unmatched end tags', `${'<span>'.repeat(100_000)}${'</b>'.repeat(100_000)}`],
  ['brackets', '<'.repeat(1_000_000)],
  ['words', '<i>a</i> '.repeat(100_000)],
])('finishes parsing HTML with a huge number of %s', (_, html) => {
  expect(nodesOf(html)).toBeInstanceOf(Array)
})

// A form exposes its fields as properties, which hide the DOM's own. So does the document, with
// forms, images and embedded objects.
it.each([
  '<input form=f name=localName><form id=f>a</form>',
  '<FORM>a<input name=firstChild></FORM>',
  '<img name=body><embed name=close><object id=write></object>a',
  '<input form=f name=nextSibling><form id=f></form>a',
])('reads the text of %s, whose names shadow DOM properties', (html) => {
  // In the last case form.nextSibling is the input that precedes the form, so a walk relying on it
  // would circle forever.
  expect(nodesOf(html)).toEqual([text('a')])
})
