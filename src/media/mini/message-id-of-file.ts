import { useChatStore } from '@/stores/chat'

/** Returns the id of the message that carries a file, if there is one. */
export async function messageIdOfFile(chat: string, file: string): Promise<string | undefined> {
  const answer = await useChatStore().facade.command('file.message', { chat, file })
  if (answer.ok) return answer.value.messageId
  if (answer.code !== 'not-found')
    console.warn('[MiniPlayer] The message of a file is not known:', answer.code, answer.message)
  return undefined
}
