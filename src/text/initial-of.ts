/**
 * Returns the first visible character of a name in upper case, or "?" if it has none. A name can begin
 * with characters that only change the direction of the text.
 */
export const initialOf = (name: string): string =>
  /[^\p{C}\p{Z}]/u.exec(name)?.[0].toUpperCase() ?? '?'
