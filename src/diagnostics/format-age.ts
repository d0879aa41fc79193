const UNITS = [
  ['d', 86_400],
  ['h', 3600],
  ['m', 60],
] as const

/** Formats a duration in its largest whole unit, such as "59s" or "2h", in every language alike. */
export function formatAge(ms: number, largestUnit: 'd' | 'h' = 'd'): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  const units = largestUnit === 'd' ? UNITS : UNITS.slice(1)
  const [unit, length] = units.find(([, unitSeconds]) => seconds >= unitSeconds) ?? ['s', 1]
  return `${Math.floor(seconds / length)}${unit}`
}
