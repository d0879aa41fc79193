import { computed } from 'vue'
import { translate } from '@/locales'
import { reasonWords } from '@/locales/refusal-words'
import { isGenesisChatId } from '@/protocol/events/genesis'
import { openingState } from '@/shell/opening/chat-opener'
import { useSlowOpeningNotice } from '@/shell/opening/use-slow-opening-notice'
import { useAvatarStore } from '@/stores/avatar'
import type { MainScreenContext } from './main-screen-context'

/** Returns the failure or slow-progress state of the chat being opened, and a function to retry. */
export function useOpeningStatus({ store, openState, routeChat }: MainScreenContext) {
  const avatars = useAvatarStore()
  const { failure, openedWith } = openingState

  async function retry(): Promise<void> {
    const chat = routeChat.value
    const identity = openedWith.value ?? avatars.currentAvatar
    if (!chat || !identity) return
    failure.value = null
    try {
      await store.connectToChat(identity.id, chat, identity.name, { restart: true })
    } catch (error) {
      console.error('[ChatView]', error)
      failure.value = { chat, reason: reasonWords(error, translate) }
    }
  }

  return {
    failure: computed(() => (openState.value === 'failed' ? failure.value?.reason : undefined)),
    slow: useSlowOpeningNotice(
      () => openState.value,
      () => routeChat.value,
    ),
    /** False for the account's storage chats, which have nothing to show, and for outdated chats. */
    canOpen: computed(() => {
      const row = store.rowOf(routeChat.value)
      return !row || (!row.isSystem && isGenesisChatId(row.id))
    }),
    retry,
  }
}
