/*
 * Checks MessageCache together with Vue's reactivity: a change to a list must reach a computed
 * that reads it through the version counters, and lookups by id must search across chats. The
 * lists themselves are plain objects, so trackVersions is what makes a computed depend on them.
 */
import { expect, test } from 'vitest'
import { computed } from 'vue'
import type { MessageRow } from './chat-message-cache'
import { MessageCache } from './message-cache'

const row = (id: string, chatId: string): MessageRow => ({
  id,
  chatId,
  senderAvatarId: 'did:anna',
  type: 'text',
  content: id,
  createdAt: new Date(0),
  ts: 0,
  status: 'sent',
})

test("a computed tracks one chat's list as it is created, deleted and recreated", () => {
  const lists = new MessageCache()
  let runs = 0
  const shown = computed(() => {
    runs++
    lists.trackVersions('tea')
    return lists.get('tea')?.items.map(({ content }) => content)
  })
  expect(shown.value).toBeUndefined()
  lists.insertMessage(row('a', 'tea'))
  expect(shown.value).toEqual(['a'])
  lists.updateMessage('a', { content: 'b' })
  expect(shown.value).toEqual(['b'])
  // Kept from before the deletion: the counter outlives its list, so the recreated one counts on
  // from here instead of starting at 0.
  const version = lists.getListVersion('tea')

  lists.delete('tea')
  expect(shown.value).toBeUndefined()
  lists.insertMessage(row('c', 'tea'))
  expect(shown.value).toEqual(['c'])
  expect(lists.getListVersion('tea')).toBeGreaterThan(version)

  lists.getOrCreate('work')
  // Creating any list raises the shared structure version, hence the sixth run. The insert below
  // raises the version of "work" alone, so the computed for "tea" stays at 6.
  expect([shown.value, runs]).toEqual([['c'], 6])
  lists.insertMessage(row('d', 'work'))
  expect([shown.value, runs]).toEqual([['c'], 6])
})

test("finds a message by id in any chat's list", () => {
  const lists = new MessageCache()
  lists.insertMessage(row('a', 'tea'))
  lists.insertMessage(row('b', 'work'))
  lists.setLoading('work', true)
  expect(lists.findMessage('b')?.chatId).toBe('work')
  expect([lists.hasMessage('c'), lists.updateMessage('c', { content: '' })]).toEqual([false, false])
  expect(lists.getStats()).toEqual({ totalChats: 2, totalMessages: 2, loadingChats: 1 })
  lists.setLoading('work', false)
  expect([lists.isLoading('work'), lists.getLoadedAt('work')]).toEqual([false, expect.any(Number)])
})
