/** Leading bytes of the picture formats other than JPEG, read as Latin-1 text. */
const SIGNATURES: readonly [RegExp, string][] = [
  [/^\x89PNG/, 'image/png'],
  [/^GIF8/, 'image/gif'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
  [/^.{4}ftyp/s, 'video/mp4'],
  [/^.E\xdf\xa3/s, 'video/webm'],
]

/** Returns the media type of a base64 picture from its first bytes. Defaults to JPEG. */
export function pictureMime(base64: string): string {
  try {
    const head = atob(base64.slice(0, 16))
    return SIGNATURES.find(([signature]) => signature.test(head))?.[1] ?? 'image/jpeg'
  } catch {
    return 'image/jpeg'
  }
}
