/*
 * Checks when the screen leaves an unused duplicate chat and what happens to the text typed in it.
 * A small reactive store and a router in memory stand in for the main screen, and the tests drive
 * the watchers by replacing the chat list, the drafts and the chat of the address.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createApp, nextTick, shallowReactive, shallowRef } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import type { ChatRow } from '@/client/contract/types'
import { ComposerDrafts as drafts } from '@/stores/drafts'
import { followDuplicateChat } from './follow-duplicate-chat'

function screen() {
  const routeChat = shallowRef('unused')
  // Only replacing allChats triggers the watchers; changing the array in place would not.
  const store = shallowReactive({ allChats: [] as ChatRow[] })
  const rowOf = (chatId?: string) => store.allChats.find(({ id }) => id === chatId)
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/', component: {} }],
  })
  // useRouter injects the router, which works outside a component only within an app's context.
  createApp({})
    .use(router)
    .runWithContext(() => followDuplicateChat({ routeChat, rowOf, store }))
  return { routeChat, router, store }
}

const ROWS = [{ id: 'used' }, { id: 'unused', duplicateOf: 'used' }] as ChatRow[]

it('stays in a duplicate in which the user has just written', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { router, store } = screen()
  drafts.setDraft('unused', 'Hello')
  store.allChats = ROWS
  await vi.advanceTimersByTimeAsync(1400)
  // Clearing the draft at 1400 ms starts the wait of 1500 ms again, so nothing has moved at 1600
  // ms. The next list has no duplicateOf, which cancels the timer for good.
  drafts.setDraft('unused', '')
  await vi.advanceTimersByTimeAsync(200)
  store.allChats = [{ id: 'used' }, { id: 'unused' }] as ChatRow[]
  await vi.advanceTimersByTimeAsync(5000)
  expect(router.currentRoute.value.query).toEqual({})

  // Meanwhile, the list changes with each message in any chat.
  for (let at = 0; at < 4; at++) {
    // A new array with the same rows leaves the watched values equal, so the timer runs on: four
    // steps of 400 ms make 1600, past the 1500.
    store.allChats = [...ROWS]
    await vi.advanceTimersByTimeAsync(400)
  }
  expect(router.currentRoute.value.query).toEqual({ chatId: 'used' })
})

it('moves what was typed in a duplicate to the chat that is listed instead once the user has gone elsewhere', async () => {
  const { routeChat, store } = screen()
  drafts.setDraft('unused', 'Are you there?')
  store.allChats = ROWS
  await nextTick()
  // The chat is still on screen, so its draft is left where the user types.
  expect(drafts.draft('unused')).toBe('Are you there?')
  routeChat.value = 'tea'
  await nextTick()
  expect([drafts.draft('used'), drafts.draft('unused')]).toEqual(['Are you there?', ''])
})
