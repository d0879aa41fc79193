/** Further into a chapter than this, "previous" goes back to the chapter's own start. */
const CHAPTER_BACK_MS = 3000

/** Decides what "next" and "previous" do: go to another track, or to a chapter of this one. */
export function chapterOrQueueStep(
  direction: 'next' | 'previous',
  positionMs: number,
  hasQueue: boolean,
  chapters: readonly number[],
): { kind: 'queue' } | { kind: 'seek'; ms: number } | undefined {
  if (hasQueue) return { kind: 'queue' }
  const starts = chapters
    .filter((start) => Number.isFinite(start) && start >= 0)
    .sort((a, b) => a - b)
  const position = Math.max(0, positionMs)
  const following = starts.findIndex((start) => start > position)
  if (direction === 'next') return seekTo(starts[following])
  const current = (following < 0 ? starts.length : following) - 1
  const start = starts[current]
  const isFarIn = start !== undefined && position - start > CHAPTER_BACK_MS
  return seekTo(isFarIn ? start : starts[Math.max(0, current - 1)], current >= 0)
}

const seekTo = (ms: number | undefined, isKnown = true) =>
  ms === undefined || !isKnown ? undefined : { kind: 'seek' as const, ms }
