const MOVEMENT_MS = 160

/** Lets the emptied field shrink from the height that it had. */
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
    wrapper.getBoundingClientRect() // The movement starts from here.
    style.transition = `height ${MOVEMENT_MS}ms cubic-bezier(0.4, 0, 0.2, 1)`
    requestAnimationFrame(() => void (style.height = `${after}px`))
    wrapper.addEventListener('transitionend', release, { once: true })
    setTimeout(release, 2 * MOVEMENT_MS)
  })
}

const growsByItself = (): boolean => CSS.supports('field-sizing', 'content')

/** For browsers whose text areas do not follow their content. */
export function fitToContent(field: HTMLTextAreaElement): void {
  if (growsByItself()) return
  field.style.height = 'auto'
  field.style.height = `${field.scrollHeight}px`
}
