/** Returns a short name for a type, such as "PDF" for "application/pdf". */
export const mimeShortLabel = (mime: string): string =>
  mime
    .slice(mime.indexOf('/') + 1)
    .split(/[.+]/)
    .at(-1)!
    .toUpperCase()
