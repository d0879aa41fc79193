import type { AccessChange, ChatRow } from '@/storage/schema'

/** Returns the latest changes of a chat's invite mode, oldest first. */
export function accessChangesOf(
  chat: Pick<
    ChatRow,
    'accessChanges' | 'inviteMode' | 'inviteModeBound' | 'inviteModeChangedAt'
  > = {},
): readonly AccessChange[] {
  const { accessChanges, inviteMode: mode, inviteModeBound, inviteModeChangedAt: at } = chat
  if (accessChanges || !mode || !at) return accessChanges ?? []
  // Older versions kept only the last change. Before it, the mode was most likely the other one.
  const last = { mode, at, isBound: Boolean(inviteModeBound) }
  return [{ ...last, mode: mode === 'open' ? 'closed' : 'open', at: 0 }, last]
}
