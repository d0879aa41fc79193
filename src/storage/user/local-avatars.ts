import type { AvatarRow } from '../schema'
import type { ChatTables } from '../db/tables'
import { cacheUntilTablesChange } from '../db/watch-table'

/** The user's avatars by id. Messages written on this device use these ids as their sender. */
export type LocalAvatars = ReadonlyMap<string, Readonly<AvatarRow>>

export const readLocalAvatars = async ({ avatars }: ChatTables): Promise<LocalAvatars> =>
  new Map((await avatars.toArray()).map((avatar) => [avatar.id, avatar]))

/**
 * Cached version of `readLocalAvatars`. Reading the avatars inside a write transaction would block
 * concurrent signing.
 */
export const localAvatars = cacheUntilTablesChange(['avatars'], readLocalAvatars)
