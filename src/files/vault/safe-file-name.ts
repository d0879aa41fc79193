/** Turns a name that a sender chose into one that cannot lead out of the folder it is used in. */
export function safeFileName(name: string, fallback: string): string {
  const safe = name
    .replace(/[/\\]/g, '_')
    .replaceAll('\0', '')
    // The lookbehind keeps the match linear on a long run of dots in the middle of a name.
    .replace(/(?<![.\s])[.\s]+$/, '')
    .trimStart()
  return safe || fallback
}
