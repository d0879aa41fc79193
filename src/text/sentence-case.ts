/** Writes a heading that is all capitals like any other sentence. */
export const sentenceCase = (heading: string): string =>
  heading.charAt(0) + heading.slice(1).toLocaleLowerCase()
