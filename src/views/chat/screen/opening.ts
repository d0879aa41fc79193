/*
 * Turns the shared opening state into a failure text and a notice of slowness, and offers a retry
 * that connects to the chat in the URL again. A failed retry ends in the shared failure, not in a
 * rejected promise.
 */
import { computed } from 'vue'
import { errorMessageOf } from '@/base/errors'
import { openingState } from '@/shell/opening/opener'
import { useSlowOpeningNotice } from '@/shell/opening/slow'
import { useAvatarStore } from '@/stores/avatar'
import type { ScreenContext } from './context'

/** What the screen tells of a chat that is not open yet, and the next try. */
export function useOpening({ store, openState, routeChat }: ScreenContext) {
  const avatars = useAvatarStore()
  const { failure, openedWith } = openingState

  async function retry(): Promise<void> {
    const chat = routeChat.value
    // The identity of the earlier opening comes first, even if another avatar is current by now.
    const identity = openedWith.value ?? avatars.currentAvatar
    if (!chat || !identity) return
    // Cleared first, so that the old reason does not outlast the new try.
    failure.value = null
    try {
      await store.connectToChat(identity.id, chat, identity.name, { restart: true })
    } catch (error) {
      console.error('[ChatView]', error)
      failure.value = { chat, reason: errorMessageOf(error) ?? String(error) }
    }
  }

  return {
    failure: computed(() => (openState.value === 'failed' ? failure.value?.reason : undefined)),
    slow: useSlowOpeningNotice(
      () => openState.value,
      () => routeChat.value,
    ),
    retry,
  }
}
