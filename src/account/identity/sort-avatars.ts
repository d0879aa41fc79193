import type { AvatarRow } from '@/storage/schema'

/** Sorts identities: the default one first, then by last use, then the newest first. */
export const sortAvatars = (avatars: readonly AvatarRow[]): AvatarRow[] =>
  [...avatars].sort(
    (a, b) =>
      Number(Boolean(b.isDefault)) - Number(Boolean(a.isDefault)) ||
      Number(b.lastUsedAt ?? 0) - Number(a.lastUsedAt ?? 0) ||
      Number(b.createdAt) - Number(a.createdAt),
  )
