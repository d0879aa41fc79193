import type { StickerHit } from '@/collections/personal/shared-stickers'

// How often a sticker was used lately. Each device keeps one score for each sticker's file, which
// halves every week.

export const HALF_LIFE_MS = 7 * 24 * 60 * 60 * 1000
export const USE_WEIGHT = 1
export const RECENT_LIMIT = 12
export const MIN_SCORE = 0.000001

export interface TopHit {
  file: string
  pack: string
  score: number
  lastMs: number
}

export const decayFactor = (ageMs: number, halfLife = HALF_LIFE_MS): number =>
  Number.isFinite(ageMs) && ageMs > 0 && halfLife > 0 ? 2 ** (-ageMs / halfLife) : 1

/** Returns what a score that was valid at `updatedAtMs` is worth now. */
export const effectiveScore = (
  score: number,
  updatedAtMs: number,
  nowMs: number,
  halfLife = HALF_LIFE_MS,
): number =>
  Number.isFinite(score) && score > 0 ? score * decayFactor(nowMs - updatedAtMs, halfLife) : 0

export const addWeight = (
  score: number,
  updatedAtMs: number,
  nowMs: number,
  weight = USE_WEIGHT,
  halfLife = HALF_LIFE_MS,
): number => Math.max(0, effectiveScore(score, updatedAtMs, nowMs, halfLife) + weight)

/** Ranks the files by their scores on all devices together, best first. */
export function topHits(
  entries: readonly StickerHit[],
  nowMs: number,
  limit = RECENT_LIMIT,
  halfLife = HALF_LIFE_MS,
): TopHit[] {
  const byFile = new Map<string, TopHit>()
  for (const { file, pack, score: stored, updatedAtMs } of entries) {
    const score = effectiveScore(stored, updatedAtMs, nowMs, halfLife)
    if (!file || score < MIN_SCORE) continue
    const known = byFile.get(file) ?? { file, pack, score: 0, lastMs: -Infinity }
    const isLater = updatedAtMs > known.lastMs
    byFile.set(file, {
      file,
      pack: (isLater && pack) || known.pack,
      score: known.score + score,
      lastMs: Math.max(known.lastMs, updatedAtMs),
    })
  }
  return [...byFile.values()]
    .sort((a, b) => b.score - a.score || b.lastMs - a.lastMs)
    .slice(0, Math.max(0, limit))
}
