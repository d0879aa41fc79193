import { createGlobalState } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
import type { KnockEntry } from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { useBlockedList } from '../blocked-list'
import { chatContract } from '../chat/chat-contract'
import { watchView } from '../chat/watch-view'
import { type Nicknames, useContacts } from '../contacts'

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

/**
 * The pending requests of people who are not blocked, newest first. The page watches them once, from the first
 * call on.
 */
export const useKnockRequests = createGlobalState(() => {
  const pending = shallowRef<readonly KnockEntry[]>([])
  watchView(chatContract(), 'knocks', {}, ({ knocks }) => (pending.value = knocks))
  const { isPersonBlocked } = useBlockedList()
  const { nicknames } = useContacts()
  const requests = computed(() =>
    pending.value
      // The mailbox only keeps out what comes after the person was blocked.
      .filter(({ from }) => !isPersonBlocked(from.id))
      .map((knock) => requestOf(knock, nicknames.value)),
  )
  return { requests }
})

function requestOf(
  { id, from, text: note, refusal }: KnockEntry,
  nicknames: Nicknames,
): KnockRequest {
  const senderName = shortLabel(nicknames.get(from.id) ?? from.name, NAME_MAX_CHARS)
  return {
    id,
    senderDid: from.id,
    ...(senderName && { senderName }),
    ...(note && { note }),
    ...(refusal && { refusal }),
  }
}

/** Returns the id of the chat that an accepted request has opened. Throws if the answer fails. */
export async function answerKnock(id: string, verdict: KnockVerdict): Promise<string | undefined> {
  const command = verdict === 'accepted' ? 'knock.accept' : 'knock.decline'
  const value = valueOrThrow(await chatContract().command(command, { id }))
  return 'chat' in value ? value.chat || undefined : undefined
}
