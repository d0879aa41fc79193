/** Returns the number of distinct chats that each identity is bound to, by identity id. */
export function chatCountsByAvatar(
  bindings: readonly { avatarId?: string; chatId?: string }[],
): Map<string, number> {
  const chats = new Map<string, Set<string>>()
  for (const { avatarId, chatId } of bindings)
    if (avatarId && chatId)
      chats.set(avatarId, (chats.get(avatarId) ?? new Set<string>()).add(chatId))
  return new Map([...chats].map(([avatarId, { size }]) => [avatarId, size]))
}
