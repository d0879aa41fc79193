import { computed } from 'vue'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { useParticipantsStore } from '@/stores/participants'
import type { MainScreenContext } from './main-screen-context'

/** The online count includes us, so from two upwards someone else is online. */
const MIN_ONLINE_FOR_DOT = 2

/** Computes the chat header's title, subtitle and invite button state. */
export function useChatHeader({ store, openState, routeChat, rowOf }: MainScreenContext) {
  const participants = useParticipantsStore()
  const { t } = useInterfaceLanguage()

  const isOpeningOrFailed = computed(
    () => openState.value === 'opening' || openState.value === 'failed',
  )
  const isReady = computed(() => store.currentChat !== null && !isOpeningOrFailed.value)

  const title = computed(() => {
    if (isOpeningOrFailed.value) return rowOf(routeChat.value)?.title ?? ''
    return store.currentChat?.name || 'KIV Chat'
  })

  const subtitle = computed(() => {
    const { currentChatId, heardCount: heard, participantsCount: total } = participants
    if (!isReady.value || currentChatId !== store.currentChat?.id) return undefined
    // A chat whose genesis has not arrived has no members to count.
    if (!participants.membersLoaded || !total) return undefined
    return t('chat.presence.n_of_m_heard', { heard, total })
  })

  return {
    title,
    subtitle,
    isSubtitleOnline: computed(() => participants.heardCount >= MIN_ONLINE_FOR_DOT),
    canInvite: computed(
      () => isReady.value && store.currentUser !== null && store.currentChat?.type !== 'direct',
    ),
  }
}
