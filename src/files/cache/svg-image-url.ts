import { loadImage } from '@/platform/canvas'
import { uint8ArrayToBase64, utf8 } from '@/protocol/encoding'

/** Whatever could run, load or link to something. It may match more than that. */
const ACTIVE = new RegExp(
  [
    /\bscript\b|\bon[a-z]+\s*=|1999\/xhtml/,
    /<\?xml-stylesheet|<!ENTITY|&#|\\/,
    /(href|src)\s*=\s*["'](?!#|data:image\/)|attributeName\s*=\s*["'][^"']*href/,
    /url\(\s*["']?(?!#|data:)|@import|image-set/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
)

/**
 * Returns a `data:` URL for image elements, in which an SVG runs and loads nothing. The user can open
 * the URL in a tab, though. An SVG that could act there is shown by a second one, as its image. That
 * stops its animations, so all others are left as they are.
 */
export async function svgImageUrl(source: string): Promise<string> {
  const url = dataUrl(source)
  if (!ACTIVE.test(source)) return url
  const { naturalWidth: width, naturalHeight: height } = await loadImage(url)
  const size = `width="${width}" height="${height}"`
  // An SVG without its own width and height scales to its container, and must keep doing so.
  const ownSize = hasSize(source) ? size : ''
  return dataUrl(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" ${ownSize}><image ${size} href="${url}"/></svg>`,
  )
}

// Encoded anew, so that the browser cannot read another text in it than the one that was checked.
const dataUrl = (source: string): string =>
  `data:image/svg+xml;charset=utf-8;base64,${uint8ArrayToBase64(utf8(source))}`

function hasSize(source: string): boolean {
  const { documentElement } = new DOMParser().parseFromString(source, 'image/svg+xml')
  return /^[\d.]+[a-z]*$/i.test(documentElement.getAttribute('width') ?? '')
}
