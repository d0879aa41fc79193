import { once } from '@/client/contract/once'
import { pickedFromFile } from '@/files/describe/picked-file'
import { RefusedError } from '@/locales/refusal-words'
import { useChatStore } from '.'
import { sendFilesAwaitingOutcome } from './file-sending'

/** Returns the id of the chat in which the account's devices share files. */
export async function storageChat(): Promise<string> {
  const { storageChat: chat } = await once(useChatStore().facade, 'profile', {})
  if (!chat) throw new RefusedError({ code: 'not-ready' })
  return chat
}

/** Returns the file's id once it has reached the chat. */
export async function sendFile(file: File, chat: string): Promise<string> {
  const { facade, sendFilesTo } = useChatStore()
  const send = () => sendFilesTo(chat, [pickedFromFile(file)])
  const [fileId] = await sendFilesAwaitingOutcome(facade, chat, send)
  if (!fileId) throw new Error(`The file ${file.name} was sent without an id`)
  return fileId
}
