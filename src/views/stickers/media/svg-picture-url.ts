import { uint8ArrayToBase64, utf8 } from '@/protocol/encoding'
import { rebuildSvg } from '@/text/safe-svg'

/** Returns a `data:` URL of a stranger's SVG for an image element, or undefined if it is unsafe. */
export function svgPictureUrl(source: string): string | undefined {
  const safe = rebuildSvg(source)
  return safe && `data:image/svg+xml;charset=utf-8;base64,${uint8ArrayToBase64(utf8(safe))}`
}
