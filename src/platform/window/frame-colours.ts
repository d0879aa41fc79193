/**
 * Returns CSS declarations that give the document of a frame the page's colour scheme and these of
 * its custom properties.
 */
export function frameColours(properties: readonly string[]): string {
  const style = getComputedStyle(document.documentElement)
  const colours = properties
    .map((name) => [name, style.getPropertyValue(name)] as const)
    // Themes can come from other people, so a value must not be able to end the style sheet.
    .filter(([, colour]) => colour && !/[<;{}]/.test(colour))
    .map(([name, colour]) => `${name}: ${colour};`)
  return `color-scheme: ${style.colorScheme}; ${colours.join(' ')}`
}
