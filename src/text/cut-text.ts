/** Truncates a string to `limit` UTF-16 code units without splitting a surrogate pair. */
export function cutText(text: string, limit: number): string {
  const head = text.slice(0, limit)
  return text.length > limit ? head.replace(/[\uD800-\uDBFF]$/, '') : head
}
