import { expect, it, onTestFinished } from 'vitest'
import { effectScope } from 'vue'
import type { CollectionItem } from '@/client/collections-client'
import { fakeStores } from '@test/support/fakes/stores'
import { until } from '@test/support/until'
import { useBlockedList } from '../people/blocked-list'
import { useItemTitles } from './use-item-titles'

it("titles a message by its words, but not a blocked person's", async () => {
  const { contract } = fakeStores()
  const message = { id: 'm1', chatId: 'tea', senderAvatarId: 'did:boris', content: 'Tea?' }
  contract.push('timeline', ({ chat }) => ({
    chatId: chat,
    // Safe: the titles need no other fields.
    messages: [message as never],
    hasOlder: false,
    hasNewer: false,
  }))
  const item = { key: 'message:m1', pointer: { y: 'message', i: 'm1' }, order: 'a', author: 'anna' }
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const titles = scope.run(() => useItemTitles('tea', () => [item satisfies CollectionItem]))!
  const title = () => titles.value.get(item.key)

  useBlockedList()
  await until(() => expect(title()).toBe('Tea?'))
  contract.push('blocked', { blocked: [{ did: 'did:boris', ts: 1 }] })
  expect(title()).toBe('Message of a blocked person')
  contract.push('blocked', { blocked: [] })
  expect(title()).toBe('Tea?')
})
