/** Pixels. What is covered less than this is the browser's own bars, not a keyboard. */
export const KEYBOARD_MIN_INSET = 120

const VARIABLES = [
  '--kiv-keyboard-inset',
  '--kiv-viewport-height',
  '--kiv-viewport-offset',
] as const

/** Tells the styles how much of the page an on-screen keyboard covers, until it is stopped. */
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
