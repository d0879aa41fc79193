/**
 * Turns a name that a sender chose into one that cannot lead out of the folder it is used in, and that no other
 * program shows in another order: a changed direction would make "gnp.exe" look like a PNG.
 */
export function safeFileName(name: string, fallback: string): string {
  const safe = name
    .replace(/[/\\\u202A-\u202E\u2066-\u2069]/g, '_')
    .replaceAll('\0', '')
    // The lookbehind keeps the match linear on a long run of dots in the middle of a name.
    .replace(/(?<![.\s])[.\s]+$/, '')
    .trimStart()
  return safe || fallback
}
