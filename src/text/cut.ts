/** The first `limit` characters of a text, without half an emoji at the end. */
export function cutText(text: string, limit: number): string {
  const head = text.slice(0, limit)
  return text.length > limit ? head.replace(/[\uD800-\uDBFF]$/, '') : head
}
