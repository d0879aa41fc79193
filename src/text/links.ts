import { cutText } from './cut'

export type LinkPart =
  | { type: 'text'; value: string }
  | { type: 'url'; value: string; displayUrl: string }

const LINK = /(?:https?|kiv):\/\/[^\s<>]+/gi
const TRAILING_MARKS = '.,;:!?)'
const DISPLAY_LIMIT = 50
const INVITE_KEYS = ['metaKey', 'it', 'pkey', 'enc']

/** Whether an address may become a link at all. */
export function hasLinkScheme(address: string): boolean {
  return /^(?:https?|kiv):/i.test(address)
}

/** Cuts a plain text into its links and what stands between them. */
export const splitLinks = (text: string): LinkPart[] => [...linkParts(text)]

/** The same one after the other, for those who need only the first ones of a long text. */
export function* linkParts(text: string): Generator<LinkPart> {
  if (text && !text.includes('://')) return yield { type: 'text', value: text }
  let at = 0
  for (const { 0: match, index } of text.matchAll(LINK)) {
    const link = withoutTrailingMarks(match)
    if (index > at) yield { type: 'text', value: text.slice(at, index) }
    yield { type: 'url', value: link, displayUrl: linkDisplayText(link) }
    at = index + link.length
  }
  if (at < text.length) yield { type: 'text', value: text.slice(at) }
}

/** The end of a sentence is no part of its link; a ")" is, when the link holds its "(". */
function withoutTrailingMarks(link: string): string {
  let unopened = 0
  for (const mark of link) {
    if (mark === ')') unopened++
    else if (mark === '(') unopened--
  }
  let end = link.length
  for (; TRAILING_MARKS.includes(link.charAt(end - 1)); end--) {
    if (link[end - 1] === ')' && unopened-- <= 0) break
  }
  return link.slice(0, end)
}

/** The short form in which a link is shown: host and path. */
export function linkDisplayText(url: string): string {
  const address = parseUrl(url)
  const shown = address
    ? address.host.replace(/^www\./, '') + address.pathname.replace(/^\/$/, '')
    : url
  return shown.length > DISPLAY_LIMIT ? `${cutText(shown, DISPLAY_LIMIT - 3)}...` : shown
}

/** The app's own route for an invite link; null for every other link. */
export function joinLinkRoute(url: string): string | null {
  const direct = /^kiv:\/\/join\//i.exec(url)
  if (direct) return `/join/${url.slice(direct[0].length)}`

  const address = parseUrl(url)
  if (!address || !/^https?:$/.test(address.protocol)) return null
  const invite = /^\/(?:invite|join)\/(.+)$/.exec(address.pathname)
  if (!invite || !INVITE_KEYS.some((key) => address.searchParams.has(key))) return null
  return `/join/${invite[1]}${address.search}`
}

function parseUrl(url: string): URL | null {
  try {
    return new URL(url)
  } catch {
    return null
  }
}
