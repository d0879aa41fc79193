import type { ContractClient } from '@/client/contract/types'
import { muteUntilFromPreset } from '@/protocol/time'
import { logRefusal, throwRefusal } from './refusals'
import type { ChatActions } from './types'

export interface ChatActionsDeps {
  contract: ContractClient
  forgetChatLocally: (chatId: string) => void
  isRemovedFrom: (chatId: string) => boolean
}

/** Implements the actions on whole chats: leaving, erasing, blocking, pinning and muting. */
export function setUpChatActions(deps: ChatActionsDeps): ChatActions {
  const { contract, forgetChatLocally, isRemovedFrom } = deps

  async function erase(command: 'chat.purge' | 'block.add', chat: string) {
    const answer = logRefusal(command, await contract.command(command, { chat }))
    if (answer.ok) forgetChatLocally(chat)
    return answer
  }

  async function leaveChat(chat: string) {
    const answer = await contract.command('chat.leave', { chat })
    forgetChatLocally(chat)
    return logRefusal('chat.leave', answer)
  }

  return {
    leaveChat,
    returnToChat: async (chat) =>
      logRefusal('chat.return', await contract.command('chat.return', { chat })),
    async purgeChat(chat) {
      // Only a left chat can be erased, and a removal does not count as leaving.
      const left = isRemovedFrom(chat) ? await leaveChat(chat) : undefined
      return left?.ok === false ? left : erase('chat.purge', chat)
    },
    blockChat: (chat) => erase('block.add', chat),
    unblockChat: async (chat) =>
      logRefusal('block.remove', await contract.command('block.remove', { chat })),
    setChatPinned: async (chat, pinned) =>
      logRefusal('chat.pin', await contract.command('chat.pin', { chat, pinned })),

    async setChatMute(chat, mute) {
      const until = typeof mute === 'number' ? mute : muteUntilFromPreset(mute, Date.now())
      throwRefusal(await contract.command('chat.mute', { chat, until }))
    },
    async rotateChatKey(chat, reason = 'scheduled') {
      throwRefusal(await contract.command('chat.key.rotate', { chat, reason }))
    },
  }
}
