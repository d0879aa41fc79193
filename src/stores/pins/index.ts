import { defineStore } from 'pinia'
import { shallowReactive } from 'vue'
import { logError } from '@/base/errors'
import type { StopWatch } from '@/client/contract/types'
import { chatContract } from '../chat/chat-contract'
import { MessagePins, type Pin } from './message-pins'

export const PINS_RETRY_MS = 2000

const NO_PINS: readonly Pin[] = []

/** The pinned messages of the chats on screen. */
export const useChatPinsStore = defineStore('chatPins', () =>
  setUpChatPins(new MessagePins(chatContract())),
)

export function setUpChatPins(source: MessagePins) {
  const pins = shallowReactive(new Map<string, readonly Pin[]>())
  const followers = new Map<string, { users: number; stop: StopWatch }>()

  const pinned = (chatId: string): readonly Pin[] => pins.get(chatId) ?? NO_PINS
  const has = (chatId: string, messageId: string): boolean =>
    pinned(chatId).some((pin) => pin.messageId === messageId)

  /** Watches a chat's pins, retrying until the chat's creator is known. */
  function follow(chatId: string): StopWatch {
    let isStopped = false
    let release: StopWatch | undefined
    let retry: ReturnType<typeof setTimeout> | undefined

    async function attempt(): Promise<void> {
      const stop = await source
        .watch(chatId, (list) => isStopped || pins.set(chatId, list))
        .catch(logError('[ChatPins] Pins cannot be watched:'))
      if (isStopped) stop?.()
      else if (stop) release = stop
      else retry = setTimeout(() => void attempt(), PINS_RETRY_MS)
    }

    void attempt()
    return () => {
      isStopped = true
      clearTimeout(retry)
      release?.()
      pins.delete(chatId)
    }
  }

  return {
    /** Returns a chat's pins, newest first. Empty unless the chat has been passed to `open`. */
    pinned,
    has,
    /** Follows a chat's pins until `close` has been called as often as `open`. */
    open(chatId: string): void {
      const follower = followers.get(chatId) ?? { users: 0, stop: follow(chatId) }
      follower.users++
      followers.set(chatId, follower)
    },
    close(chatId: string): void {
      const follower = followers.get(chatId)
      if (!follower || --follower.users > 0) return
      follower.stop()
      followers.delete(chatId)
    },
    /** Pins or unpins a message. Rejects if the write is refused. */
    toggle: (chatId: string, messageId: string): Promise<void> =>
      has(chatId, messageId) ? source.unpin(chatId, messageId) : source.pin(chatId, messageId),
  }
}
