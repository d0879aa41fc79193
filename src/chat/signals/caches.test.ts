/*
 * Checks the reaction and receipt caches from two sides: the lists they return, which `shown`
 * turns into short strings, and each message's version, which must rise on a change and stay put
 * otherwise. Signals enter singly or as a chat's full list of rows, and such a list may repeat,
 * reorder or correct what was added before.
 */
import { effect } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { NO_RECEIPTS, ReactionCache, type ReactionView, ReadReceiptCache } from './caches'

const CHAT = 'dev:tea:1'
const [ME, ANNA, BORIS] = ['did:kiv:me', 'did:kiv:anna', 'did:kiv:boris'] as const

/**
 * Without `createdAt`, rows sort as equally old, so the order in which they entered the cache
 * decides.
 */
const reaction = (messageId: string, emoji: string, senderDid: string): ReactionView => ({
  messageId,
  emoji,
  senderDid,
  senderName: senderDid.slice(8),
})

function shown(cache: ReactionCache, messageId: string, myDid: string = ME): string {
  const summaries = cache.getReactions(messageId, myDid)
  return summaries
    .map(({ emoji, count, senders, isMine }) => {
      expect(senders).toHaveLength(count)
      return `${emoji}${isMine ? '!' : ''} ${senders.map(({ name }) => name).join('+')}`
    })
    .join(', ')
}

test('groups reactions by emoji, counting each user once', () => {
  // Emojis are ordered by time, and all of these are given at once.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const cache = new ReactionCache()
  const add = (emoji: string, did: string, name: string) =>
    cache.addReaction('m', emoji, did, name, CHAT)
  add('👍', ANNA, 'anna')
  add('🍵', ME, 'me')
  add('👍', BORIS, 'boris')
  const version = cache.getVersion('m')
  // Neither call changes anything: Anna's thumb is already there, so the new name is ignored, and
  // she gave no tea.
  add('👍', ANNA, 'renamed')
  cache.removeReaction('m', '🍵', ANNA)
  expect([shown(cache, 'm'), cache.getVersion('m')]).toEqual(['👍 anna+boris, 🍵! me', version])
  expect([cache.hasMyReaction('m', '🍵', ME), cache.hasMyReaction('m', '👍', ME)]).toEqual([
    true,
    false,
  ])

  cache.removeReaction('m', '👍', ANNA)
  expect(shown(cache, 'm')).toBe('👍 boris, 🍵! me')
  expect(shown(cache, 'm', BORIS)).toBe('👍! boris, 🍵 me')
  cache.removeReaction('m', '👍', BORIS)
  cache.removeReaction('m', '🍵', ME)
  // The emptied message leaves `size`, but the chat still counts it, because removing a reaction
  // does not touch the chat's set of ids.
  expect([cache.getReactions('m'), cache.size, cache.countForChat(CHAT)]).toEqual([[], 0, 1])
  expect(cache.getVersion('m')).toBe(version + 3)
})

test('showForChat updates only the messages that changed, and keeps the order of remaining reactions', () => {
  const cache = new ReactionCache()
  const drawn: string[] = []
  for (const id of ['a', 'b', 'c', 'elsewhere'])
    effect(() => drawn.push(`${id}${cache.getVersion(id)}`))
  cache.loadForMessages([reaction('elsewhere', '👍', ANNA)], 'dev:other:1')
  const rows = [
    reaction('a', '👍', ANNA),
    reaction('a', '🍵', BORIS),
    reaction('b', '👍', ANNA),
    reaction('c', '👍', ANNA),
  ]
  cache.showForChat(CHAT, rows)
  drawn.length = 0
  cache.showForChat(CHAT, rows.toReversed())
  expect(drawn).toEqual([])

  // Message b is dropped before the others are compared, hence `b2` ahead of `a2`. In a, Boris's
  // tea keeps its place and the new emoji goes behind it, while c is unchanged and not redrawn.
  cache.showForChat(CHAT, [reaction('a', '🎉', ME), reaction('a', '🍵', BORIS), rows[3]!])
  expect(drawn).toEqual(['b2', 'a2'])
  expect([shown(cache, 'a', ''), shown(cache, 'b', '')]).toEqual(['🍵 boris, 🎉 me', ''])
  expect([cache.countForChat(CHAT), cache.chatIds()]).toEqual([2, ['dev:other:1', CHAT]])
  cache.clearChat(CHAT)
  expect([cache.size, cache.chatIds(), drawn.slice(2)]).toEqual([1, ['dev:other:1'], ['a3', 'c2']])
})

test('orders reactions by when they were given, however late they arrive', () => {
  const cache = new ReactionCache()
  const given = (emoji: string, did: string, second: number) => ({
    ...reaction('m', emoji, did),
    createdAt: new Date(second * 1000),
  })
  const boris = given('🍵', BORIS, 3)
  cache.showForChat(CHAT, [boris])
  cache.addReaction('m', '🍵', ME, 'me', CHAT)
  // The row's time of 2 s replaces the local one of the user's own tea, which then sorts before
  // Boris's at 3 s, although his entered the cache first. Anna's emoji leads with 1 s.
  cache.showForChat(CHAT, [given('👍', ANNA, 1), boris, given('🍵', ME, 2)])
  expect(shown(cache, 'm')).toBe('👍 anna, 🍵! me+boris')
})

test('receipts record who read a message and when', () => {
  const cache = new ReadReceiptCache()
  expect(cache.getStatus('m')).toBe(NO_RECEIPTS)
  const first = new Date(1000)
  cache.addReceipt('m', ANNA, 'anna', first, CHAT)
  // A repeated receipt is ignored, so the first reading time stays.
  cache.addReceipt('m', ANNA, 'anna', new Date(2000), CHAT)
  const reader = { did: ANNA, name: 'anna', readAt: first }
  expect(cache.getStatus('m', ME)).toEqual({ readerCount: 1, readers: [reader], isReadByMe: false })
  const version = cache.getVersion('m')
  const row = { messageId: 'm', senderDid: ANNA, senderName: 'anna' }
  cache.showForChat(CHAT, [{ ...row, readAt: new Date(1000) }])
  expect(cache.getVersion('m')).toBe(version)
  // Unlike a repeated `addReceipt`, a listed row replaces the known one if its time differs, here
  // 500 instead of 1000 ms. Times are compared by value, so the new but equal Date above changed
  // nothing.
  cache.showForChat(CHAT, [{ ...row, readAt: new Date(500) }])
  expect(cache.getVersion('m')).toBe(version + 1)
})
