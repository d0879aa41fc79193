const MAX_DRAWN_ELEMENTS = 100_000
const XLINK = 'http://www.w3.org/1999/xlink'

/**
 * Whether references between the elements of an SVG multiply what has to be drawn. A few lines of
 * them can keep the page busy for hours.
 */
export function isHeavySvg(source: string): boolean {
  if (!/\buse\b/.test(source)) return false
  const svg = new DOMParser().parseFromString(source, 'image/svg+xml')
  const waiting: Element[] = [svg.documentElement]
  let count = 0
  for (let element = waiting.pop(); element; element = waiting.pop()) {
    // Counted before the children are listed, so that the list stays short too.
    count += 1 + element.childElementCount
    if (count > MAX_DRAWN_ELEMENTS) return true
    for (const child of element.children) waiting.push(child)
    const target = element.localName === 'use' && findTarget(svg, element)
    if (target) waiting.push(target)
  }
  return false
}

function findTarget(svg: Document, use: Element): Element | null {
  const address = use.getAttribute('href') ?? use.getAttributeNS(XLINK, 'href') ?? ''
  const id = address.slice(address.indexOf('#') + 1)
  return svg.getElementById(id) ?? svg.getElementById(decodeId(id))
}

function decodeId(id: string): string {
  try {
    return decodeURIComponent(id)
  } catch {
    return id
  }
}
