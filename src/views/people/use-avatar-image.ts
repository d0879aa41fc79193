import { ownIdentities } from '@/account/current-user'
import { useSetting } from '@/account/use-setting'
import type { ContactRow } from '@/storage/schema'
import { useBlockedList } from '@/stores/blocked-list'
import { useParticipantsStore } from '@/stores/participants'
import { screenState } from '@/stores/screen-state'

export function useAvatarImage() {
  const { isPersonBlocked } = useBlockedList()
  const participants = useParticipantsStore()
  const showsPictures = useSetting('showAvatarImages')
  const { membershipCache } = screenState()

  /**
   * Returns a person's picture as base64, unless pictures are off or the person is blocked. `id` is
   * a DID or an avatar id, and the chat defaults to the open one. Reactive.
   */
  function getAvatarImage(
    id: string | undefined,
    chatId = participants.currentChatId,
  ): string | undefined {
    if (!id || !showsPictures.value) return undefined
    if (isPersonBlocked(id)) return undefined
    const own = ownIdentities().find((identity) => identity.id === id || identity.did === id)
    if (own?.image || !chatId) return own?.image || undefined
    membershipCache.versionOf(chatId) // Re-render when a picture changes.
    if (isPersonBlocked(membershipCache.resolveMember(chatId, id)?.did)) return undefined
    return membershipCache.resolveImage(chatId, id)
  }

  /** Returns a contact's picture from the first of the shared chats that has one. Reactive. */
  function getContactImage({
    avatarDid,
    commonChats,
  }: Pick<ContactRow, 'avatarDid' | 'commonChats'>): string | undefined {
    for (const chatId of commonChats) {
      const image = getAvatarImage(avatarDid, chatId)
      if (image) return image
    }
    return undefined
  }

  return { getAvatarImage, getContactImage }
}
