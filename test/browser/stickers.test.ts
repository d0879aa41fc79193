/*
 * Tests what remains of a stranger's SVG after `rebuildSvg`, and what the sticker picker says when
 * it has no pack to show. Two outcomes are kept apart for pictures: unwanted elements and
 * attributes are dropped while the rest is drawn, but damaged or too costly sources are refused as
 * a whole with undefined. The fragments mostly go through `rebuilt`, which adds a root element and
 * takes it off again, so that expectations show only the inner markup.
 */
import { createApp } from 'vue'
import { expect, it, onTestFinished } from 'vitest'
import { AccountRecords } from '@/collections/personal/account-records'
import { initPersonalState, resetPersonalState } from '@/collections/personal/personal-state'
import { i18n } from '@/locales'
import { initStickerPackService } from '@/stickers/current-service'
import type { StickerPackDeps } from '@/stickers/service/deps'
import { StickerPackService } from '@/stickers/service/sticker-pack-service'
import { ChatDatabase } from '@/storage/database'
import { rebuildSvg } from '@/text/safe-svg'
import StickerPicker from '@/views/stickers/picker/StickerPicker.vue'
import { until } from '../support/until'

// Modules that make strangers' pictures safe to draw need a browser's parser.

const svg = (content: string, attributes = 'viewBox="0 0 100 100"') =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" ${attributes}>${content}</svg>`
/**
 * An empty string means that the picture was accepted and nothing in it was kept. A refused
 * picture stays undefined, because the optional call skips the replacement.
 */
const rebuilt = (content: string) => rebuildSvg(svg(content))?.replace(/^<svg[^>]*>|<\/svg>$/g, '')

it('keeps shapes, text, gradients, clip paths and masks', () => {
  // Written just as a serializer prints it, with explicit end tags and `&amp;`, so that input and
  // output can be compared as strings.
  const content =
    '<defs><linearGradient id="g"><stop offset="0" stop-color="#fff"></stop></linearGradient>' +
    '<clipPath id="c"><circle cx="5" cy="5" r="4"></circle></clipPath></defs>' +
    '<g transform="rotate(45 5 5)" clip-path="url(#c)"><path d="M0 0L9 9z" fill="url(#g)"></path></g>' +
    '<text x="1" font-size="12">A &amp; B</text><use href="#c"></use>'
  expect(rebuilt(content)).toBe(content)
  // Declarations in `style` come back as attributes of their own. The filter is dropped without
  // taking the fill and stroke with it.
  expect(
    rebuilt('<path d="M0 0h9" style="fill: #f00; stroke:currentColor; filter:url(#f)"/>'),
  ).toBe('<path d="M0 0h9" fill="#f00" stroke="currentColor"></path>')
  // Both rules match the rectangle: the fill comes from the selector list, the stroke from the
  // second rule. The style sheet and the class are gone once their values are on the element.
  const styled = '<style>.a, .b{fill:red} .b{stroke:#00f;filter:url(#f)}</style><rect class="b"/>'
  expect(rebuilt(styled)).toBe('<rect fill="red" stroke="#00f"></rect>')
  // A plain document type is accepted. The one below that declares an entity is not.
  const withHeader = `<?xml version="1.0"?><!DOCTYPE svg PUBLIC "a" "b">${svg('<rect width="9"/>')}`
  expect(rebuildSvg(withHeader)).toContain('<rect width="9">')
})

it.each([
  ['scripts', '<script>alert(1)</script>'],
  [
    'foreign content',
    '<foreignObject><p xmlns="http://www.w3.org/1999/xhtml">x</p></foreignObject>',
  ],
  ['pictures', '<image href="https://example.org/a.png"/>'],
  ['style sheets', '<style>@import "https://example.org/a.css"</style>'],
  ['filters', '<filter id="f"><feGaussianBlur stdDeviation="99"/></filter>'],
  ['markers', '<marker id="m"><path d="M0 0"/></marker>'],
])('leaves out %s', (_, content) => expect(rebuilt(content)).toBe(''))

it('leaves out handlers, outside addresses, copies of copies and countless dashes', () => {
  // The fill is dropped for its outside address; a reference within the picture, like `url(#g)`
  // above, is kept.
  const shape =
    '<path onclick="a()" marker-mid="url(#m)" fill="url(https://example.org/#a)" d="M0 0h9"/>'
  expect(rebuilt(shape)).toBe('<path d="M0 0h9"></path>')
  // The last `use` copies `a`, which itself contains a copy of `b`. Only one of the two references
  // may remain, so copies cannot multiply.
  const copies = '<g id="a"><use href="#b"/></g><rect id="b" width="1"/><use xlink:href="#a"/>'
  expect(rebuilt(copies)?.match(/href/g)).toHaveLength(1)
  // `replace` changes only the first match, so a second element with the id `a` lands inside the
  // group. The duplicate must not hide the chain of copies.
  const hidden = copies.replace('<use', '<path id="a"/><use')
  expect(rebuilt(hidden)?.match(/href/g)).toHaveLength(1)
  const dashes = (length: number) => `<g stroke-dasharray="${length}"><path d="M0 0h900"/></g>`
  expect(rebuilt(dashes(10))).toContain('stroke-dasharray="10"')
  expect(rebuilt(dashes(0.001))).not.toContain('dasharray')
})

// Small sources can be costly too: 90 paths copied 90 times are 8,100 shapes from fewer than 200
// elements. In the mask case the loop runs from `d` through the copy of `c` to a path that refers
// to `d` again. The last source is refused for its length, 70,000 times four characters.
it.each([
  ['text', 'no picture'],
  ['damaged markup', '<svg xmlns="http://www.w3.org/2000/svg"><path></svg>'],
  ['entities', `<!DOCTYPE svg [<!ENTITY a "aaaa">]>${svg('<text>&a;</text>')}`],
  ['too many elements', svg('<path d="M0 0h9"/>'.repeat(1000))],
  ['too many copies', svg(`<g id="a">${'<path/>'.repeat(90)}</g>${'<use href="#a"/>'.repeat(90)}`)],
  ['nested opacity', svg('<g opacity=".9"/>'.repeat(33))],
  [
    'a mask that uses itself',
    svg(
      '<mask id="a"><rect id="b"/></mask><g mask="url(#a)"><g id="c"><path mask="url(#d)"/></g></g><clipPath id="d"><use href="#c"/></clipPath>',
    ),
  ],
  ['a large source', svg(`<path d="${'M0 0'.repeat(70_000)}"/>`)],
])('draws nothing of %s', (_, source) => expect(rebuildSvg(source)).toBeUndefined())

it.each([
  [true, 'Your sticker packs are still to come'],
  [false, 'No sticker packs'],
])('shows an empty picker if the account has packs: %s', async (hasPacks, text) => {
  // The picker gets a service that has nothing but a database, so this test holds only while an
  // empty picker needs no other dependency.
  const deps: Partial<StickerPackDeps> = { db: new ChatDatabase('sticker-picker') }
  initStickerPackService(new StickerPackService(deps as StickerPackDeps))
  const state = initPersonalState(new AccountRecords(), async () => null, [])
  // The false case writes the same pack as not owned, so a mere record of a pack must not count as
  // having one.
  state.writeOwnedPack('dev:sp-cats:1', hasPacks)
  const root = document.body.appendChild(document.createElement('div'))
  const app = createApp(StickerPicker).use(i18n)
  app.mount(root)
  // Registered before the wait, so it also runs when the text never appears. The personal state is
  // shared by the module and would otherwise reach the next case.
  onTestFinished(() => {
    app.unmount()
    root.remove()
    resetPersonalState()
  })
  await until(() => expect(root.textContent).toContain(text))
})
