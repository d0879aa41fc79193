import { calls } from '@/stores/calls'

const WITHOUT_CALLS = ['no-signalling', 'no-calls']

/** Whether there is a call button, given why calls are unavailable, if they are. */
export const hasCallButton = (unavailable: string | undefined): boolean =>
  !unavailable || !WITHOUT_CALLS.includes(unavailable)

/** Whether there are calls in a chat at all, even if one cannot be made right now. */
export const hasCalls = (chatId: string): boolean =>
  hasCallButton(calls().viewFor(chatId).unavailable)
