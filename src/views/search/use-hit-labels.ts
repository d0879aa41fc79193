import { translate } from '@/locales'
import type { SearchHit } from '@/search/engine'
import { useChatStore } from '@/stores/chat'
import { usePersonName } from '../people/person-name'

/** Returns the functions that name a search hit's sender and chat. */
export function useHitLabels() {
  const store = useChatStore()
  const { personName } = usePersonName()
  return {
    senderName: ({ chatId, senderAvatarId, senderName }: SearchHit) =>
      personName(chatId, senderAvatarId, senderName),
    chatTitle: (chatId: string) => store.rowOf(chatId)?.title || translate('search.unknown_chat'),
  }
}
