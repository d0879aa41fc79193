import { computed } from 'vue'
import { expect, it } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import type { CallValue } from '@/client/contract/views'
import { createNodeCalls } from './node-calls'

const ringing = (chatId: string): CallValue => ({
  chatId,
  phase: 'ringing-in',
  joinable: false,
  muted: false,
  participants: [],
})

it('lists the calls of the chats it follows, and commands them by chat', async () => {
  const node = fakeContract()
  const calls = createNodeCalls(node.client)
  const ringingIn = computed(() => calls.overview().incoming.map(({ chatId }) => chatId))
  calls.watchChat('tea')
  calls.watchChat('tea')
  calls.watchChat('cake')
  expect(ringingIn.value).toEqual([])
  expect(node.watched('call')).toEqual([{ chat: 'tea' }, { chat: 'cake' }])

  node.push('call', ({ chat }) => ringing(chat))
  expect(ringingIn.value).toEqual(['tea', 'cake'])
  calls.forgetChat('cake')
  expect(ringingIn.value).toEqual(['tea'])

  await calls.accept('tea', { listenOnly: true })
  node.refuse('call.leave', 'sealed')
  await expect(calls.leave('tea')).rejects.toThrow('call.leave: ')
  expect(node.asked.map(({ params }) => params)).toEqual([
    { chat: 'tea', recv: true },
    { chat: 'tea' },
  ])
})

it('has no calls if the node offers none', () => {
  const node = fakeContract()
  node.leaveUnsupported('call')
  const calls = createNodeCalls(node.client)
  calls.watchChat('tea')
  expect(calls.viewFor('tea')).toMatchObject({ phase: 'idle', unavailable: 'no-calls' })
})
