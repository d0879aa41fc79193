/*
 * Checks that the class declaration cache answers repeated reads from memory, that a read
 * overlapping a change leaves nothing cached, and that invalidation reaches every cache instance.
 * The store is an in-memory fake whose methods are spies, so the tests can compare both the
 * returned data and the number of calls that got past the cache.
 */
import { expect, it, vi } from 'vitest'
import { ChatFactsCache, invalidateChatFacts } from './chat-facts'
import type { ClassDeclarationSource } from './chat-facts'
import type { ClassFields } from '../types'

const CHAT = 'dev:tea:abc'

function declarationStore() {
  const stored: ClassFields[] = [{ em: 'basic' }]
  return {
    getClassDeclarations: vi.fn<ClassDeclarationSource['getClassDeclarations']>(async () => [
      ...stored,
    ]),
    addClassDeclaration: vi.fn(async (_: string, declaration: ClassFields) => {
      stored.push(declaration)
    }),
    // Not part of the source interface; it shows that the wrapper's spread carries further members
    // over.
    other: () => 'kept',
  }
}

it('caches class declarations and returns copies', async () => {
  const store = declarationStore()
  const source = new ChatFactsCache().withClassDeclarationCache(store)
  const [first] = await source.getClassDeclarations(CHAT)
  // Changing a returned object must not alter the cached one, so the next read still gives
  // 'basic'.
  first!.em = 'none'
  expect(await source.getClassDeclarations(CHAT)).toEqual([{ em: 'basic' }])
  expect(store.getClassDeclarations).toHaveBeenCalledTimes(1)

  await source.addClassDeclaration(CHAT, { im: 'open' })
  expect(await source.getClassDeclarations(CHAT)).toHaveLength(2)
  expect(source.other()).toBe('kept')
})

it('does not cache a read that overlapped a write or an invalidation', async () => {
  const store = declarationStore()
  const cache = new ChatFactsCache()
  const source = cache.withClassDeclarationCache(store)
  const changes = [
    () => source.addClassDeclaration(CHAT, { im: 'open' }),
    async () => invalidateChatFacts(CHAT),
    async () => {
      // Makes one write fail. The wrapper passes the error on, but its finally block still clears
      // the chat.
      store.addClassDeclaration.mockRejectedValueOnce(new Error('disk full'))
      await expect(source.addClassDeclaration(CHAT, {})).rejects.toThrow('disk full')
    },
  ]
  for (const change of changes) {
    // The read must start before the change: it notes the generation before its first await, so
    // the change raises the counter while the read is still pending.
    const reading = source.getClassDeclarations(CHAT)
    await change()
    await reading
    expect(cache.classDeclarationCache.has(CHAT)).toBe(false)
  }
})

it('invalidateChatFacts clears one chat or all chats in every cache', () => {
  const caches = [new ChatFactsCache(), new ChatFactsCache()]
  for (const cache of caches)
    for (const chatId of [CHAT, 'other']) cache.confirmedGenesisCache.set(chatId, '{}')
  invalidateChatFacts(CHAT)
  expect(caches.map((cache) => [...cache.confirmedGenesisCache.keys()])).toEqual([
    ['other'],
    ['other'],
  ])
  invalidateChatFacts()
  expect(caches.map((cache) => cache.confirmedGenesisCache.size)).toEqual([0, 0])
})
