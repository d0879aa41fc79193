/*
 * Derives the title, the presence line and the invite permission above a chat from the chat store,
 * the participants store and the state of opening. Everything is computed, so it follows the
 * stores without any call.
 */
import { computed } from 'vue'
import { useInterfaceLanguage } from '@/locales/choices'
import { useParticipantsStore } from '@/stores/participants'
import type { ScreenContext } from './context'

/** From so many on, somebody else is there. */
const COMPANY = 2

/** What the line above the chat says. */
export function useHeader({ store, openState, routeChat, rowOf }: ScreenContext) {
  const participants = useParticipantsStore()
  const { t } = useInterfaceLanguage()

  // In both states the title comes from the row of the address, so a chat that was open before
  // cannot lend its name to the one being opened.
  const isUnderWay = computed(() => openState.value === 'opening' || openState.value === 'failed')
  const isReady = computed(() => store.currentChat !== null && !isUnderWay.value)

  const title = computed(() => {
    if (isUnderWay.value) return rowOf(routeChat.value)?.title ?? ''
    return store.currentChat?.name || 'KIV Chat'
  })

  const subtitle = computed(() => {
    const { currentChatId, heardCount: heard, participantsCount: total } = participants
    // The counts belong to the participants store's own chat. While that differs from the open
    // one, they would stand under the wrong title.
    if (!isReady.value || currentChatId !== store.currentChat?.id) return undefined
    // Nobody is in a chat whose description has not arrived.
    if (!participants.membersLoaded || !total) return undefined
    return t('chat.presence.n_of_m_heard', { heard, total })
  })

  return {
    title,
    subtitle,
    isSubtitleOnline: computed(() => participants.heardCount >= COMPANY),
    canInvite: computed(
      () => isReady.value && store.currentUser !== null && store.currentChat?.type !== 'direct',
    ),
  }
}
