/*
 * Checks both results of the link parser: a route inside the app, or the key of an error text. The
 * host never matters in the accepted links, and the first `join/` or `invite/` decides where the
 * id starts.
 */
import { expect, it } from 'vitest'
import { parseJoinLink } from './parse-join-link'

it.each([
  ['kiv://join/abc?it=1', '/join/abc?it=1'],
  [' https://kiv.example/invite/a:b:c?poolKey=a%20key%2B ', '/join/a:b:c?poolKey=a%20key%2B'],
  ['kiv.example/invite/a%20b?enc=x#there', '/join/a b?enc=x'],
  ['http://any.example/x/join/a/join/b', '/join/a/join/b'],
  ['Join my chat "Tea" on KIV\nhttps://kiv.example/invite/a?enc=x', '/join/a?enc=x'],
  ['https://kiv.example/invite/a?enc=x\nJoin my chat "Tea" on KIV', '/join/a?enc=x'],
  ['https://kiv.example/invite/a?en\nc=x', '/join/a?enc=x'],
])('leads from %s to %s', (link, route) => {
  expect(parseJoinLink(link)).toEqual({ route })
})

it.each([
  ['kiv://join/', 'kiv_format'],
  ['kiv://join/?it=1', 'kiv_format'],
  ['kiv://invite/abc', 'kiv_format'],
  ['https://', 'url'],
  ['two words', 'url'],
  ['https://kiv.example/chat/abc', 'path'],
  ['http//kiv.example', 'path'],
  ['https://kiv.example/join/%E0%A4%A', 'invalid'],
])('refuses %s with "%s"', (link, error) => {
  expect(parseJoinLink(link)).toEqual({ error: `join_by_link.error_${error}` })
})
