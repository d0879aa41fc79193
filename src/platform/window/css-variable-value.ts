/** Returns a CSS custom property of the document, or an empty string if it is not set. */
export const cssVariableValue = (name: string): string =>
  getComputedStyle(document.documentElement).getPropertyValue(name).trim()
