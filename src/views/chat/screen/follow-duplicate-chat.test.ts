import { expect, it } from 'vitest'
import { createApp, nextTick, shallowReactive, shallowRef } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import type { ChatRow } from '@/client/contract/types'
import { ComposerDrafts as drafts } from '@/stores/drafts'
import { followDuplicateChat } from './follow-duplicate-chat'

it('moves what was typed in a duplicate to the chat that is listed instead once the user has gone elsewhere', async () => {
  const routeChat = shallowRef('unused')
  const store = shallowReactive({ allChats: [] as ChatRow[] })
  const rowOf = (chatId?: string) => store.allChats.find(({ id }) => id === chatId)
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/', component: {} }],
  })
  createApp({})
    .use(router)
    .runWithContext(() => followDuplicateChat({ routeChat, rowOf, store }))
  drafts.setDraft('unused', 'Are you there?')
  store.allChats = [{ id: 'used' }, { id: 'unused', duplicateOf: 'used' }] as ChatRow[]
  await nextTick()
  expect(drafts.draft('unused')).toBe('Are you there?')
  routeChat.value = 'tea'
  await nextTick()
  expect([drafts.draft('used'), drafts.draft('unused')]).toEqual(['Are you there?', ''])
})
