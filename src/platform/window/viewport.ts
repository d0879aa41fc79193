/** In pixels. Anything that covers less of the page is a browser toolbar, not a keyboard. */
export const KEYBOARD_MIN_INSET = 120

const VARIABLES = [
  '--kiv-keyboard-inset',
  '--kiv-viewport-height',
  '--kiv-viewport-offset',
] as const

/**
 * Keeps CSS variables in sync with the area covered by the on-screen keyboard. Returns a stop
 * function.
 */
export function watchViewportInsets(page: Window = window): () => void {
  const { visualViewport: viewport } = page
  if (!viewport) return () => {}
  const { style } = page.document.documentElement

  const update = (): void => {
    const { height, offsetTop } = viewport
    const covered = page.innerHeight - (height + offsetTop)
    const sizes = [covered >= KEYBOARD_MIN_INSET ? covered : 0, height, offsetTop]
    VARIABLES.forEach((name, at) => style.setProperty(name, `${Math.round(sizes[at]!)}px`))
  }
  update()
  viewport.addEventListener('resize', update)
  viewport.addEventListener('scroll', update)
  return () => {
    viewport.removeEventListener('resize', update)
    viewport.removeEventListener('scroll', update)
    for (const name of VARIABLES) style.removeProperty(name)
  }
}
