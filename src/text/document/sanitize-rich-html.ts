import DOMPurify, { type Config } from 'dompurify'
import { ANCHOR_ATTRIBUTE } from '../reading-anchors'

export const ALLOWED_TAGS =
  `p br hr div span h1 h2 h3 h4 h5 h6 strong b em i u s del ins mark sub sup
  small a blockquote q cite ul ol li dl dt dd pre code kbd samp var table thead tbody tfoot tr th td
  caption colgroup col img figure figcaption details summary`.split(/\s+/)

const NON_URI_ATTRIBUTES = ['colspan', 'rowspan', 'start', 'lang', 'dir', ANCHOR_ATTRIBUTE]
export const ALLOWED_ATTRIBUTES = ['href', 'title', 'alt', 'src', ...NON_URI_ATTRIBUTES]

const ALLOWED_URI = /^(?:https?:|kiv:|mailto:|data:image\/(?:png|jpe?g|gif|webp);base64,)/i

const CONFIG: Config = {
  ALLOWED_TAGS,
  ALLOWED_ATTR: ALLOWED_ATTRIBUTES,
  ALLOWED_URI_REGEXP: ALLOWED_URI,
  ADD_URI_SAFE_ATTR: NON_URI_ATTRIBUTES,
  FORBID_TAGS:
    'script style iframe object embed form input button select textarea link meta base svg math'.split(
      ' ',
    ),
  FORBID_ATTR: ['style', 'srcset', 'formaction', 'target', 'ping', 'integrity'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  KEEP_CONTENT: true,
}

/** A private instance, so that its hook and configuration affect no other user of the library. */
const purifier = DOMPurify()
purifier.setConfig(CONFIG)

/** The anchor limit of the running `sanitizeRichHtml` call, for the attribute hook. */
let anchorLimit = 0

purifier.addHook('uponSanitizeAttribute', (element, attribute) => {
  const { attrName: name, attrValue: value } = attribute
  if (name === ANCHOR_ATTRIBUTE) {
    attribute.keepAttr =
      element.tagName === 'SPAN' && /^\d{1,7}$/.test(value) && Number(value) <= anchorLimit
  }
  // The library would accept any data address on an image, including SVG.
  if (name === 'src') attribute.keepAttr = ALLOWED_URI.test(value)
})

/**
 * Reduces HTML to the allowed tags, attributes and address schemes, and drops reading anchors above
 * `lastAnchor`. Hostile nesting makes this slow, so pass untrusted HTML through `boundHtml` first.
 */
export function sanitizeRichHtml(html: string, lastAnchor = Infinity): string {
  anchorLimit = lastAnchor
  return purifier.sanitize(html)
}
