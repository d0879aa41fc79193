/*
 * Runs the chat panes against a Map in place of localStorage, so that saved panes can be seeded
 * and writes read back. `panesWith` saves, configures two slots and loads, and `stateOf` flattens
 * the result into the slots followed by the active index.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createChatPanes } from './panes'

const kept = new Map<string, string>()

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
    removeItem: (key: string) => kept.delete(key),
  })
})
afterEach(() => {
  kept.clear()
  vi.unstubAllGlobals()
})

function panesWith(panes: unknown, active: unknown = 0) {
  kept.set('kiv-panes:anna', JSON.stringify({ panes, active }))
  const made = createChatPanes()
  // Must precede `load`, which cuts or pads the saved slots to the current count. With the initial
  // count of 1, the second slot would be lost.
  made.configure({ count: 2, parkLeaving: true })
  made.load('anna')
  return made
}

const stateOf = ({ state }: ReturnType<typeof createChatPanes>) => [...state.panes, state.active]

// Active 5 is no index of the saved list, so it becomes 0. Active 2 is one, but falls back to 0
// when three slots are cut to two.
it.each([
  { saved: undefined, active: 0, read: [null, null, 0] },
  { saved: 'nonsense', active: 0, read: [null, null, 0] },
  { saved: ['A', 'B'], active: 5, read: ['A', 'B', 0] },
  { saved: [7, 'B', 'C'], active: 2, read: [null, 'B', 0] },
])('restores the saved panes $saved with active slot $active', ({ saved, active, read }) => {
  expect(stateOf(panesWith(saved, active))).toEqual(read)
})

// A chat that is already shown swaps places with the active one. Otherwise the leaving chat A
// moves to a free slot, or disappears if there is none.
it.each([
  { before: ['A', 'B'], chat: 'B', after: ['B', 'A', 0] },
  { before: ['A', null], chat: 'C', after: ['C', 'A', 0] },
  { before: ['A', 'B'], chat: 'C', after: ['C', 'B', 0] },
  { before: [null, 'B'], chat: 'B', after: ['B', null, 0] },
])('assigns $chat to the active slot of $before', ({ before, chat, after }) => {
  const panes = panesWith(before)
  panes.assign(chat)
  expect(stateOf(panes)).toEqual(after)
  expect(JSON.parse(kept.get('kiv-panes:anna')!)).toEqual({ panes: after.slice(0, 2), active: 0 })
})

it('closes a slot, places a chat beside, cycles slots and drops a chat', () => {
  const panes = panesWith(['A', 'B'])
  expect(panes.close(0)).toEqual({ changedActive: true, chatId: 'B' })
  expect(stateOf(panes)).toEqual([null, 'B', 1])
  expect(panes.close(7)).toEqual({ changedActive: false, chatId: null })
  // B is already in slot 1, C takes the empty slot 0, and D replaces C there because slot 1 is
  // active.
  expect([panes.placeBeside('B'), panes.placeBeside('C'), panes.placeBeside('D')]).toEqual([
    1, 0, 0,
  ])
  expect([panes.next(), panes.next(), panes.activate(9)]).toEqual(['D', 'B', null])
  panes.drop('D')
  expect([panes.next(), panes.otherIndices, panes.activeChatId]).toEqual([null, [], 'B'])
  expect(panes.close(1)).toEqual({ changedActive: true, chatId: null })
  // A count below 1 is raised to 1, which leaves no slot beside the active one.
  panes.configure({ count: -3 })
  expect([panes.count, panes.placeBeside('E')]).toEqual([1, null])
})
