/**
 * Wraps a name in isolation marks, so that its direction cannot reorder the sentence around it. The
 * name's own isolation marks are dropped, because they could end the wrapping early.
 */
export const bidiIsolated = (name: string): string =>
  `\u2068${name.replace(/[\u2066-\u2069]/g, '')}\u2069`
