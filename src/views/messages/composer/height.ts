const ANIMATION_MS = 160

/** Animates the composer from its previous height to its natural one. */
export function animateComposerHeight(wrapper: HTMLElement | null, before: number): void {
  if (!wrapper || !(before > 0)) return
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const { style } = wrapper
  const release = (): void => void (style.height = style.transition = '')

  style.height = `${before}px`
  requestAnimationFrame(() => {
    Object.assign(style, { transition: 'none', height: 'auto' })
    const after = wrapper.offsetHeight
    if (Math.abs(after - before) < 1) return release()
    style.height = `${before}px`
    wrapper.getBoundingClientRect() // Forces a layout, so the transition starts from here.
    style.transition = `height ${ANIMATION_MS}ms cubic-bezier(0.4, 0, 0.2, 1)`
    requestAnimationFrame(() => void (style.height = `${after}px`))
    wrapper.addEventListener('transitionend', release, { once: true })
    setTimeout(release, 2 * ANIMATION_MS)
  })
}

const growsByItself = (): boolean => CSS.supports('field-sizing', 'content')

/** Resizes a textarea to fit its content, in browsers without `field-sizing`. */
export function fitToContent(field: HTMLTextAreaElement): void {
  if (growsByItself()) return
  field.style.height = 'auto'
  field.style.height = `${field.scrollHeight}px`
}

/** Heights in pixels that determine the size of the full editor. */
export interface CanvasMeasures {
  /** The visible viewport, without an on-screen keyboard. */
  band: number
  header: number
  /** The composer without its field. */
  chrome: number
}

const CANVAS_SHARE = 0.45
/** A strip of the timeline lower than this shows nothing useful, so the editor covers it. */
const MIN_TIMELINE_HEIGHT = 120

const mostCanvas = ({ band, header, chrome }: CanvasMeasures): number =>
  Math.max(band - header - chrome, 0)

/** Returns the height of the full editor's field. */
export function composerCanvasHeight(measures: CanvasMeasures): number {
  const most = mostCanvas(measures)
  const canvas = Math.round(measures.band * CANVAS_SHARE)
  return most - canvas < MIN_TIMELINE_HEIGHT ? most : canvas
}

/** Whether the full editor takes all the space below the header. */
export const composerCanvasFillsBand = (measures: CanvasMeasures): boolean =>
  mostCanvas(measures) > 0 && composerCanvasHeight(measures) === mostCanvas(measures)
