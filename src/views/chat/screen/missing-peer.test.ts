/*
 * Drives awaitedStep and otherChatWithPeer with members put straight into the membership cache.
 * The first test takes one chat through its states in order, each step building on the notes left
 * by the one before. The second fills several chats with the same peer, so that each fails a
 * different condition of the search.
 */
import { expect, it } from 'vitest'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import { noteRequestRefused } from '@/stores/knocks/request-notes'
import { awaitedStep, otherChatWithPeer } from './missing-peer'

const chat = { id: 'tea', type: 'direct', peer: 'boris' } as ChatRow

it('waits for an invited person while the user is in the chat, unless they have refused the request', () => {
  // Without a key the seat is only reserved, so missingPeer returns 'awaited'.
  const show = (hotPublicKey?: string) =>
    chatState().membershipCache.showMembers('tea', [
      { did: 'boris', joinedAt: new Date(), ...(hotPublicKey && { hotPublicKey }) },
    ])
  show()
  expect([awaitedStep(chat, true), awaitedStep(chat, false)]).toEqual(['peer', undefined])
  noteRequestRefused('tea', true)
  expect(awaitedStep(chat, true)).toBe('refused')
  noteRequestRefused('tea', true, true)
  expect(awaitedStep(chat, true)).toBe('blocked')
  // With a key the peer is no longer missing, so the refusal noted above is not even read.
  show('key')
  expect(awaitedStep(chat, true)).toBeUndefined()
})

it('finds another chat with a person who has left this one, unless one of the two has left that as well', () => {
  const show = (id: string, isFormer: boolean) =>
    chatState().membershipCache.showMembers(id, [
      { did: 'boris', joinedAt: new Date(), hotPublicKey: 'key', isFormer },
    ])
  show('tea', true)
  show('left too', true)
  show('left', false)
  show('new', false)
  // 'left too' fails because the peer is a former member and 'left' because of the user's own
  // leftAt. For 'not loaded', missingPeer finds nothing wrong, so only the isLoaded check keeps it
  // out.
  const others = [
    { ...chat, id: 'left too' },
    { ...chat, id: 'left', leftAt: new Date() },
    { ...chat, id: 'not loaded' },
  ]
  expect(awaitedStep(chat, true)).toBe('return')
  expect(otherChatWithPeer(chat, [chat, ...others])).toBeUndefined()
  const found = { ...chat, id: 'new' }
  expect(otherChatWithPeer(chat, [chat, ...others, found])).toBe(found)
})
