/*
 * Checks item titles against a fake contract and a file row in the database. Each test pushes a
 * timeline with one message, runs the composable in an effect scope that is stopped afterwards,
 * and waits for the first title. Later changes to the blocked people or to the file must then
 * alter the title without a new call.
 */
import { expect, it, onTestFinished } from 'vitest'
import { effectScope } from 'vue'
import type { CollectionItem } from '@/client/collections-client'
import { fakeStores } from '@test/support/fakes/stores'
import { fileRow } from '@test/support/files/file-row'
import { until } from '@test/support/until'
import { db } from '@/storage/database'
import { useBlockedList } from '@/stores/blocked-list'
import { useItemTitles } from './use-item-titles'

it("titles a message by its words, but not a blocked person's", async () => {
  const { contract } = fakeStores()
  const message = { id: 'm1', chatId: 'tea', senderAvatarId: 'did:boris', content: 'Tea?' }
  // The timeline is a function of the chat, so its `chatId` matches the chat that is asked for.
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
  // The blocked id equals the message's `senderAvatarId`, which is the field that the title
  // depends on.
  contract.push('blocked', { blocked: [{ did: 'did:boris', ts: 1 }] })
  // Read without waiting, so the push has to reach the computed titles synchronously.
  expect(title()).toBe('Message of a blocked person')
  contract.push('blocked', { blocked: [] })
  expect(title()).toBe('Tea?')
})

it('titles a message without text by its file, until that is deleted', async () => {
  const { contract } = fakeStores()
  const file = { id: 'f1', chatId: 'tea', senderDid: 'did:boris', mime: 'application/pdf' }
  await db.fileMetadata.put(fileRow({ ...file, name: 'menu.pdf' }))
  // Removes the row so that it does not outlive the test in the shared database.
  onTestFinished(() => db.fileMetadata.delete('f1'))
  // The empty content makes the title fall back to the file. As `fileRefs` has a single entry,
  // losing that file counts as losing the message.
  const message = {
    id: 'm2',
    chatId: 'tea',
    senderAvatarId: 'did:boris',
    type: 'text',
    content: '',
    fileRefs: ['f1'],
  }
  contract.push('timeline', ({ chat }) => ({
    chatId: chat,
    // Safe: the titles need no other fields.
    messages: [message as never],
    hasOlder: false,
    hasNewer: false,
  }))
  const item = { key: 'message:m2', pointer: { y: 'message', i: 'm2' }, order: 'a', author: 'anna' }
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const titles = scope.run(() => useItemTitles('tea', () => [item satisfies CollectionItem]))!
  await until(() => expect(titles.value.get(item.key)).toContain('menu.pdf'))
  // Only the file's row changes, not the message, so the new title has to come from following the
  // metadata.
  await db.fileMetadata.update('f1', { isDeleted: true })
  await until(() => expect(titles.value.get(item.key)).toBe('This message was deleted'))
})
