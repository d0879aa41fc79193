/*
 * Checks how links are found in plain text, how they are shortened for display and which of them
 * lead to the in-app join route. The tables pin the edges: closing punctuation, the 50-character
 * limit and invite links that lack a part.
 */
import { expect, it } from 'vitest'
import { joinLinkRoute, linkDisplayText, splitLinks } from './links'

/** Splits the text and joins it again with each link in angle brackets. */
const marked = (text: string) =>
  splitLinks(text)
    .map((part) => (part.type === 'url' ? `<${part.value}>` : part.value))
    .join('')

// A closing ")" stays in the link only if a "(" inside the link opens it, so `Set_(math)).` loses
// the full stop and one bracket.
it.each([
  ['see https://a.example/b.', 'see <https://a.example/b>.'],
  ['HTTPS://A.example and kiv://join/x!', '<HTTPS://A.example> and <kiv://join/x>!'],
  ['https://a.example/Set_(math)', '<https://a.example/Set_(math)>'],
  ['(see https://a.example/b)', '(see <https://a.example/b>)'],
  ['(see https://a.example/b).', '(see <https://a.example/b>).'],
  ['(see https://a.example/Set_(math)).', '(see <https://a.example/Set_(math)>).'],
  ['<https://a.example>', '<<https://a.example>>'],
  ['javascript://a.example ftp://a.example', 'javascript://a.example ftp://a.example'],
  ['https://[broken', '<https://[broken>'],
  ['', ''],
])('finds the links in %j', (text, expected) => {
  expect(marked(text)).toBe(expected)
})

// The host and slash take 10 characters, so 40 letters just fit in 50. With 41, the text is cut to
// 47 characters and three dots. An address that cannot be parsed is cut as it stands.
it.each([
  ['https://www.a.example/', 'a.example'],
  ['https://a.example:8080/b/c?d=e#f', 'a.example:8080/b/c'],
  [`https://a.example/${'b'.repeat(40)}`, `a.example/${'b'.repeat(40)}`],
  [`https://a.example/${'b'.repeat(41)}`, `a.example/${'b'.repeat(37)}...`],
  [`https://[${'b'.repeat(60)}`, `https://[${'b'.repeat(38)}...`],
])('displays the link %j as %j', (url, shown) => {
  expect(linkDisplayText(url)).toBe(shown)
})

// The host has 22 characters besides the padding. Up to 25 letters it fits in the 47 that are
// kept, and from 26 its beginning is cut instead of its end.
it.each([20, 25, 26, 28, 29, 60])('keeps the end of a host padded with %i letters', (letters) => {
  const link = `https://bank.com.${'a'.repeat(letters)}.evil.example/login/${'b'.repeat(20)}`
  expect(linkDisplayText(link)).toContain('.evil.example')
  expect(linkDisplayText(link)).toHaveLength(50)
})

// A web link needs a code after /invite/ or /join/ and one of the invite keys, whose value may be
// empty.
it.each([
  ['kiv://join/abc?it=1', '/join/abc?it=1'],
  ['https://a.example/invite/abc?x=1&it=2', '/join/abc?x=1&it=2'],
  ['http://a.example/join/abc?metaKey=', '/join/abc?metaKey='],
  ['https://a.example/invite/abc', null],
  ['https://a.example/invite/?it=1', null],
  ['https://a.example/other/abc?it=1', null],
  ['ftp://a.example/invite/abc?it=1', null],
  ['not a link', null],
])('maps the link %j to the join route %j', (url, route) => {
  expect(joinLinkRoute(url)).toBe(route)
})
