import {
  announceProfile,
  type ProfileChanges,
  type ProfileDeps,
  storeProfile,
  type UnannouncedChats,
} from '@/account/identity/profile-changes'

/** Changes an identity's profile, and waits until its chats have been told. */
export async function updateAvatar(
  deps: ProfileDeps,
  avatarId: string,
  changes: ProfileChanges,
): Promise<UnannouncedChats> {
  await storeProfile(deps.db, avatarId, changes)
  return announceProfile(deps, avatarId)
}
