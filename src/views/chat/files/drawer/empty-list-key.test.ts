/*
 * Checks that an empty list is called empty only when the chat's row shows no sign of history
 * still to come.
 */
import { expect, test } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import type { ChatRow } from '@/client/contract/types'
import { emptyListKey } from './empty-list-key'

test.each([
  [{}, 'media_drawer.empty_media'],
  [{ isRestoring: true }, 'chat.assembly.history'],
  [{ restoredAt: 1 }, 'chat.assembly.history'],
] as const)('says of an empty list in a chat with %j: %s', (fields, key) => {
  const { contract, store } = fakeStores()
  contract.push('chats', [{ id: 'tea', title: 'Tea', unreadCount: 0, ...fields } as ChatRow])
  // Makes sure the row has reached the store before the key is derived from it.
  expect(store.rowOf('tea')?.title).toBe('Tea')
  expect(emptyListKey('tea', 'media_drawer.empty_media')).toBe(key)
})
