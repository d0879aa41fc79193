import { ANCHOR_ATTRIBUTE } from '@/text/reading-anchors'
import type { AnchorMap } from './anchor-map'

export const READER_MESSAGE_TAG = 'kiv-reader'
/** The tallest document, in pixels, that the page sizes the frame to. */
export const READER_MAX_NUMBER = 2_000_000
export const READER_MAX_ANCHORS = 20_000

/**
 * The only script that runs in the reader's frame. It reports the document's layout, clicked links
 * and the Escape key. The frame inherits the page's content security policy, so after any change the
 * script's hash must be renewed in deploy/nginx.conf and docs/hosting.md.
 */
export const readerMeasureScript = `{
  const root = document.documentElement
  const post = (message) => parent.postMessage({ kiv: '${READER_MESSAGE_TAG}', ...message }, '*')
  const measure = () => {
    if (!innerWidth) return
    const height = Math.max(1, Math.ceil(root.getBoundingClientRect().height))
    const isTall = height > ${READER_MAX_NUMBER}
    root.style.overflowY = isTall ? 'auto' : ''
    if (isTall) return post({ tall: true })
    const marks = document.querySelectorAll('[${ANCHOR_ATTRIBUTE}]')
    const anchors = []
    for (const mark of marks.length > ${READER_MAX_ANCHORS} ? [] : marks) {
      if (mark.closest('details:not([open])')) continue
      const top = Math.round(mark.getBoundingClientRect().top + scrollY)
      anchors.push([Number(mark.getAttribute('${ANCHOR_ATTRIBUTE}')), Math.min(height, Math.max(0, top))])
    }
    post({ height, anchors })
  }
  const onClick = (event) => {
    const link = event.target.closest('a[href]')
    if (!link || event.button > 1) return
    event.preventDefault()
    post({ link: link.getAttribute('href') })
  }
  addEventListener('click', onClick, true)
  addEventListener('auxclick', onClick, true)
  addEventListener('mouseover', ({ target }) => {
    const link = target.closest('a[href]')
    if (link) target.title = link.title = link.href
  })
  addEventListener('keydown', ({ key }) => key === 'Escape' && post({ escape: true }))
  addEventListener('load', measure)
  if (window.ResizeObserver) new ResizeObserver(measure).observe(root)
  measure()
}`

/** Returns a script's hash in the form that a content security policy uses. */
export async function readerScriptHash(script: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(script))
  return `sha256-${btoa(String.fromCharCode(...new Uint8Array(digest)))}`
}

export type ReaderFrameMessage =
  | { height: number; anchors: AnchorMap }
  /** The document is taller than `READER_MAX_NUMBER` and scrolls inside the frame. */
  | { tall: true }
  | { link: string }
  | { escape: true }

export const isReaderMessage = (data: unknown): data is Record<string, unknown> =>
  data instanceof Object && 'kiv' in data && data.kiv === READER_MESSAGE_TAG

/** Validates what the reader's frame posted. One bad anchor invalidates the whole message. */
export function readReaderMessage(
  data: unknown,
  lastAnchor: number,
): ReaderFrameMessage | undefined {
  if (!isReaderMessage(data)) return undefined
  const { tall, escape, link, anchors: pairs } = data
  if (tall === true) return { tall }
  if (escape === true) return { escape }
  if (typeof link === 'string') return /^(?:https?|kiv|mailto):/i.test(link) ? { link } : undefined

  const height = readerNumber(data.height)
  if (!height || !Array.isArray(pairs) || pairs.length > READER_MAX_ANCHORS) return undefined
  const anchors = new Map<number, number>()
  for (const pair of pairs) {
    if (!Array.isArray(pair) || pair.length !== 2) return undefined
    const [anchor, top] = [readerNumber(pair[0], lastAnchor), readerNumber(pair[1])]
    if (anchor === undefined || top === undefined) return undefined
    anchors.set(anchor, top)
  }
  return { height, anchors }
}

const readerNumber = (value: unknown, max = READER_MAX_NUMBER): number | undefined =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= max
    ? value
    : undefined
