import { logError } from '@/base/errors'

/** Calls the members of a chat, or says in a toast why that is not possible. */
export const requestCall = (chatId: string): Promise<void> =>
  import('./start-call')
    .then(({ startCall }) => startCall(chatId))
    .catch(logError('[ChatView] The call was not started:'))
