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
