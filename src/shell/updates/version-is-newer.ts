/** Compares dotted version numbers. A version with a part that is no number is never newer. */
export function versionIsNewer(a: string, b: string): boolean {
  const [ours, theirs] = [a, b].map((version) =>
    version.split('.').map((part) => parseInt(part, 10)),
  )
  if ([...ours!, ...theirs!].some(Number.isNaN)) return false
  for (let at = 0; at < Math.max(ours!.length, theirs!.length); at++) {
    const difference = (ours![at] ?? 0) - (theirs![at] ?? 0)
    if (difference) return difference > 0
  }
  return false
}
