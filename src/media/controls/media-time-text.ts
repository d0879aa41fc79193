/** Formats a playing time in seconds, such as "1:05" or "1:02:05". */
export function mediaTimeText(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 0) return '0:00'
  const whole = Math.floor(seconds)
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60]
  const padded = (part: number) => String(part).padStart(2, '0')
  const tail = `${hours ? padded(minutes) : minutes}:${padded(whole % 60)}`
  return hours ? `${hours}:${tail}` : tail
}
