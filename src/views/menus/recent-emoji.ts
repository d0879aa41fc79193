import { readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'

const STORAGE_KEY = 'kiv-recent-emoji'
const RECENT_EMOJI_MAX = 12
const QUICK_REACTIONS = ['👍', '❤️', '😂', '😮', '😢', '🔥']
const QUICK_STRIP_SIZE = 5

/** Returns the emoji that the user has reacted with, most recent first. */
export function readRecentEmoji(): string[] {
  const stored = readLocalStorageJson(STORAGE_KEY)
  if (!Array.isArray(stored)) return []
  return stored.filter((each) => typeof each === 'string').slice(0, RECENT_EMOJI_MAX)
}

export function rememberEmoji(emoji: string): void {
  const recent = [...new Set([emoji, ...readRecentEmoji()])].slice(0, RECENT_EMOJI_MAX)
  writeLocalStorage(STORAGE_KEY, JSON.stringify(recent))
}

/** Returns the emoji of the quick-reaction strip: the recent ones, filled up with the defaults. */
export const quickReactionEmoji = (recent: readonly string[]): string[] =>
  [...new Set([...recent, ...QUICK_REACTIONS])].slice(0, QUICK_STRIP_SIZE)
