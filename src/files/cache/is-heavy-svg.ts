const MAX_DRAWN_ELEMENTS = 100_000
/** The effort of a filter, compared with a plain element. */
const FILTER_COST = 1000
/** How many elements may be compared with the selectors of a style sheet. */
const MAX_COMPARISONS = 10_000_000

const LINK = /url\(\s*["']?#([^"')\s]+)/g
const STYLE_RULE_WITH_LINK = /([^{}]+)\{([^{}]*url\([^{}]*)\}/g
const XLINK = 'http://www.w3.org/1999/xlink'

/**
 * Whether references between the elements of an SVG multiply what has to be drawn. A few lines of
 * nested copies or masks can keep the page busy for hours, even after the picture is gone.
 */
export function isHeavySvg(source: string): boolean {
  if (!/\buse\b|url\(|<!ENTITY/.test(source)) return false
  const svg = new DOMParser().parseFromString(source, 'image/svg+xml')
  const styles = linksInStyles(svg)
  if (!styles) return true
  const waiting: Element[] = [svg.documentElement]
  let count = 0
  for (let element = waiting.pop(); element; element = waiting.pop()) {
    // Counted before the children are listed, so that the list stays short too.
    count += element.childElementCount + (element.localName === 'filter' ? FILTER_COST : 1)
    if (count > MAX_DRAWN_ELEMENTS) return true
    for (let child = element.firstElementChild; child; child = child.nextElementSibling)
      waiting.push(child)
    for (const id of [...linkedIds(element), ...(styles.get(element) ?? [])]) {
      const target = svg.getElementById(id)
      if (target) waiting.push(target)
    }
  }
  return false
}

function linkedIds(element: Element): string[] {
  const ids = element.getAttributeNames().flatMap((name) => idsIn(element.getAttribute(name)!))
  if (element.localName !== 'use' && element.localName !== 'feImage') return ids
  const address = element.getAttribute('href') ?? element.getAttributeNS(XLINK, 'href') ?? ''
  return [...ids, decodeId(address.slice(address.indexOf('#') + 1))]
}

const idsIn = (css: string): string[] => [...css.matchAll(LINK)].map(([, id]) => decodeId(id!))

function decodeId(id: string): string {
  try {
    return decodeURIComponent(id)
  } catch {
    return id
  }
}

/** Returns the ids that the style sheets link each element to. Undefined if there are too many. */
function linksInStyles(svg: Document): Map<Element, string[]> | undefined {
  const found = new Map<Element, string[]>()
  const size = svg.getElementsByTagName('*').length
  let comparisons = 0
  for (const { textContent } of svg.querySelectorAll('style'))
    for (const [, selector, declarations] of textContent.matchAll(STYLE_RULE_WITH_LINK)) {
      comparisons += size
      if (comparisons > MAX_COMPARISONS) return undefined
      for (const element of select(svg, selector!))
        found.set(element, [...(found.get(element) ?? []), ...idsIn(declarations!)])
    }
  return found
}

function select(svg: Document, selector: string): Iterable<Element> {
  try {
    return svg.querySelectorAll(selector)
  } catch {
    // The browser ignores the rule, too.
    return []
  }
}
