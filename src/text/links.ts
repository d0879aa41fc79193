import { cutText } from './cut-text'

export type LinkPart =
  | { type: 'text'; value: string }
  | { type: 'url'; value: string; displayUrl: string }

const LINK = /(?:https?|kiv):\/\/[^\s<>]+/gi
const TRAILING_MARKS = '.,;:!?)'
const DISPLAY_LIMIT = 50
const INVITE_KEYS = ['metaKey', 'it', 'pkey', 'enc']

/** Whether a URL has a scheme that may be rendered as a link: http, https or kiv. */
export function hasLinkScheme(address: string): boolean {
  return /^(?:https?|kiv):/i.test(address)
}

/** Splits plain text into links and the text between them. */
export const splitLinks = (text: string): LinkPart[] => [...iterateLinkParts(text)]

/** Lazy version of `splitLinks`, for callers that need only the first parts of a long text. */
export function* iterateLinkParts(text: string): Generator<LinkPart> {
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

/** Strips trailing punctuation from a link, but keeps a ")" that closes a "(" inside it. */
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

/**
 * Returns a link's short display form: its host and path, truncated if long. The end of the host
 * always shows, because it tells whose site the link opens.
 */
export function linkDisplayText(url: string): string {
  const address = parseUrl(url)
  const host = address?.host.replace(/^www\./, '') ?? ''
  const shown = address ? host + address.pathname.replace(/^\/$/, '') : url
  if (shown.length <= DISPLAY_LIMIT) return shown
  const kept = DISPLAY_LIMIT - 3
  return host.length > kept ? `...${host.slice(-kept)}` : `${cutText(shown, kept)}...`
}

/** Returns the in-app route for an invite link, or null for any other link. */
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
