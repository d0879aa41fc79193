/*
 * Keeps no identity and stores nothing: creating one rejects, looking one up for a chat gives
 * null, and the other async functions resolve without any effect. Only the name check computes
 * something, and it depends on none of the others.
 */
import type { AvatarRow } from '../storage/schema'

export async function initialize(): Promise<void> {}

export async function loadAvatars(): Promise<void> {}

export async function createAvatar(
  _name: string,
  _description?: string,
  _image?: string,
  _language?: string,
  _lockPassword?: string,
): Promise<AvatarRow> {
  throw new Error('No local user initialized')
}

/** With a chat, the identity is also remembered for it. */
export async function switchToAvatar(_avatarId: string, _chatId?: string): Promise<void> {}

export async function getAvatarForChat(_chatId: string): Promise<AvatarRow | null> {
  return null
}

export async function bindAvatarToChat(_avatarId: string, _chatId: string): Promise<void> {}

export function adoptSettings(_settings: Record<string, unknown>): void {}

export async function reloadUser(): Promise<void> {}

export async function updateActivity(): Promise<void> {}

/** What is wrong with a name, in words. */
export function validateAvatarName(name: string): string | null {
  if (!name.trim()) return 'Avatar name is required'
  // The limit applies after trimming, so 50 letters between spaces pass and 51 letters fail.
  return name.trim().length > 50 ? 'Avatar name must be 50 characters or less' : null
}
