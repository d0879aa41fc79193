import { expect, it } from 'vitest'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import { noteRequestRefused } from '@/stores/knocks/request-notes'
import { awaitedStep } from './missing-peer'

const chat = { id: 'tea', type: 'direct', peer: 'boris' } as ChatRow

it('waits for an invited person while the user is in the chat, unless they have refused the request', () => {
  const show = (hotPublicKey?: string) =>
    chatState().membershipCache.showMembers('tea', [
      { did: 'boris', joinedAt: new Date(), ...(hotPublicKey && { hotPublicKey }) },
    ])
  show()
  expect([awaitedStep(chat, true), awaitedStep(chat, false)]).toEqual(['peer', undefined])
  noteRequestRefused('tea', true)
  expect(awaitedStep(chat, true)).toBe('refused')
  show('key')
  expect(awaitedStep(chat, true)).toBeUndefined()
})
