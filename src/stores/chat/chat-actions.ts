import { shallowReactive } from 'vue'
import type { CommandAnswer, ContractClient } from '@/client/contract/types'
import { type MutePreset, muteUntilFromPreset } from '@/protocol/time'
import { relayTimeNow } from '@/storage/messages/relay-clock'
import { logRefusal, throwRefusal } from './refusals'
import { commandUntilDone } from './unfinished-commands'

export interface ChatActionsDeps {
  contract: ContractClient
  forgetChatLocally: (chatId: string) => void
  isRemovedFrom: (chatId: string) => boolean
  /** Returns the ids of the unused duplicates that the list does not show beside a direct chat. */
  duplicatesOf: (chatId: string) => string[]
}

/**
 * Implements the actions on whole chats: leaving, erasing, blocking, pinning and muting. Those that
 * return no answer reject with the refusal's message.
 */
export function setUpChatActions(deps: ChatActionsDeps) {
  const { contract, forgetChatLocally, isRemovedFrom, duplicatesOf } = deps
  const leaving = shallowReactive(new Set<string>())

  async function end(
    command: 'chat.leave' | 'chat.purge' | 'block.add',
    chat: string,
  ): Promise<CommandAnswer<unknown>> {
    leaving.add(chat)
    // Otherwise they would appear in its place.
    for (const duplicate of duplicatesOf(chat))
      if ((await end('chat.leave', duplicate)).ok) await end('chat.purge', duplicate)
    const answer = logRefusal(command, await contract.command(command, { chat }))
    // A chat that the user wants to leave is forgotten on this page even if the command is refused.
    if (answer.ok || command === 'chat.leave') forgetChatLocally(chat)
    leaving.delete(chat)
    return answer
  }

  const leaveChat = (chat: string) => end('chat.leave', chat)

  return {
    leaveChat,
    /** Whether this page is leaving or deleting the chat, rather than another tab or device. Reactive. */
    isLeaving: (chat: string): boolean => leaving.has(chat),
    returnToChat: async (chat: string) =>
      logRefusal('chat.return', await contract.command('chat.return', { chat })),
    /** Erases a chat that the user has left or was removed from. */
    async purgeChat(chat: string) {
      // Only a left chat can be erased, and a removal does not count as leaving.
      const left = isRemovedFrom(chat) ? await leaveChat(chat) : undefined
      return left?.ok === false ? left : end('chat.purge', chat)
    },
    blockChat: (chat: string) => end('block.add', chat),
    unblockChat: async (chat: string) =>
      logRefusal('block.remove', await contract.command('block.remove', { chat })),
    setChatPinned: async (chat: string, pinned: boolean) =>
      logRefusal('chat.pin', await commandUntilDone(contract, 'chat.pin', { chat, pinned })),

    /** `mute` is a preset, or the end of the mute in milliseconds. */
    async setChatMute(chat: string, mute: MutePreset | number): Promise<void> {
      const until = typeof mute === 'number' ? mute : muteUntilFromPreset(mute, relayTimeNow())
      throwRefusal(await commandUntilDone(contract, 'chat.mute', { chat, until }))
    },
    async rotateChatKey(chat: string, reason = 'scheduled'): Promise<void> {
      throwRefusal(await contract.command('chat.key.rotate', { chat, reason }))
    },
  }
}
