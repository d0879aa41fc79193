/** Resolves once the next frame has been painted. Work that can wait then does not delay it. */
export const nextPaint = (): Promise<void> =>
  new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
