import { useChatStore } from '@/stores/chat'

/** Returns the text key for an empty list of what a chat holds. The chat's history may not have arrived yet. */
export function emptyListKey(chatId: string, key: string): string {
  const { assemblyMissing, isRestoring, awaitsMessages, restoredAt } =
    useChatStore().rowOf(chatId) ?? {}
  const isAwaited = assemblyMissing || isRestoring || awaitsMessages || restoredAt
  return isAwaited ? 'chat.assembly.history' : key
}
