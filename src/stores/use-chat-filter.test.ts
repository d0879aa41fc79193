/*
 * Checks which stored filters are accepted, which chats pass and when a filter is reset. The tests
 * share the module's one filter state, so a filter set by one stays until something changes it.
 */
import { expect, it } from 'vitest'
import type { ChatRow } from '@/client/contract/types'
import { chatsWithTitle, readChatFilter, useChatFilter } from './use-chat-filter'

const { filterState, setPool, setFolder, filterChats, validateFilter } = useChatFilter()

it.each([null, 7, [], { type: 'pool' }, { type: 'folder', folderId: 1 }, { type: 'tea' }])(
  'reads the stored filter %j as "all"',
  (stored) => expect(readChatFilter(stored)).toEqual({ type: 'all' }),
)

it('keeps only the chats of the chosen pool, not of one whose slug starts the same', () => {
  const chats = ['dev:a', 'dev2:b', 'dev:c'].map((id) => ({ id, title: id }) as ChatRow)
  setPool('dev')
  expect(filterChats(chats, [], undefined).map(({ id }) => id)).toEqual(['dev:a', 'dev:c'])
})

it('resets a filter on a missing folder, but only once the folders are known', () => {
  setFolder('work')
  // The folders are still null here, so nothing can be said about 'work'. The empty list of pools
  // does not matter to a folder filter.
  validateFilter([], null)
  validateFilter(null, [{ id: 'work' }])
  expect(filterState.value).toEqual({ type: 'folder', folderId: 'work' })
  // An empty list is a known one: `every` is true for it, so the folder counts as gone.
  validateFilter(null, [])
  expect(filterState.value).toEqual({ type: 'all' })
})

it('finds chats by a part of their title, whatever its case and accents', () => {
  const chats = ['Lucía', 'Cafe Lucia', 'Boris'].map((title) => ({ title }) as ChatRow)
  expect(chatsWithTitle(chats, ' lucia ')).toEqual(chats.slice(0, 2))
  expect(chatsWithTitle(chats, 'LUCÍA')).toEqual(chats.slice(0, 2))
})
