import { createGlobalState } from '@vueuse/core'
import { shallowRef } from 'vue'
import type { KnockEntry } from '@/client/contract/types'
import { RefusedError } from '@/locales/refusal-words'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { chatContract } from './chat/chat-contract'
import { watchView } from './chat/watch-view'

/** A person who wants to write to us, or who has refused our own request. */
export interface KnockRequest {
  id: string
  senderDid: string
  senderName?: string
  note?: string
  /** Set on a refusal: its reason, such as "blocked". */
  refusal?: string
}

export type KnockVerdict = 'accepted' | 'declined'

/** The pending requests, newest first. The page watches them once, from the first call on. */
export const useKnockRequests = createGlobalState(() => {
  const requests = shallowRef<readonly KnockRequest[]>([])
  watchView(chatContract(), 'knocks', {}, undefined, ({ knocks }) => {
    requests.value = knocks.map(requestOf)
  })
  return { requests }
})

const requestOf = ({ id, from, text: note, refusal }: KnockEntry): KnockRequest => ({
  id,
  senderDid: from.id,
  ...(from.name.trim() && { senderName: shortLabel(from.name, NAME_MAX_CHARS) }),
  ...(note && { note }),
  ...(refusal && { refusal }),
})

/** Returns the id of the chat that an accepted request has opened. Throws if the answer fails. */
export async function answerKnock(id: string, verdict: KnockVerdict): Promise<string | undefined> {
  const command = verdict === 'accepted' ? 'knock.accept' : 'knock.decline'
  const answer = await chatContract().command(command, { id })
  if (!answer.ok) throw new RefusedError(answer)
  return 'chat' in answer.value ? answer.value.chat || undefined : undefined
}
