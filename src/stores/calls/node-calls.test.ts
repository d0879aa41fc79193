/*
 * Drives createNodeCalls against a fake node contract that pushes call values, refuses chosen
 * commands and records what was asked. The tests follow calls from watching to hanging up and
 * check what the views and the overview show in between. Order matters in them: whatever is read
 * before a command is awaited is the state while the node has yet to answer.
 */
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
  // A second watch of the same chat is ignored, so the node sees a single watch for tea below.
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

it('shows a call no longer once the user hangs up, unless the node refuses', async () => {
  const node = fakeContract()
  const calls = createNodeCalls(node.client)
  const shown = () => [calls.phaseOf('tea'), calls.overview().active?.chatId]
  calls.watchChat('tea')
  node.push('call', ({ chat }) => ({ ...ringing(chat), phase: 'active' }))
  node.refuse('call.leave', 'internal', 1)
  const refused = calls.leave('tea')
  // Read before the await: leaving hides the call at once, and the refusal brings it back.
  expect(shown()).toEqual(['idle', undefined])
  await expect(refused).rejects.toThrow('call.leave: ')
  expect(shown()).toEqual(['active', 'tea'])

  const left = calls.leave('tea')
  // A node that was away first tells of the call as it still is.
  node.push('call', ({ chat }) => ({ ...ringing(chat), phase: 'active' }))
  // The pushed phase equals the one noted when leaving began, so the call stays hidden. A
  // different phase would have shown it.
  expect(shown()).toEqual(['idle', undefined])
  await left
  expect(shown()).toEqual(['idle', undefined])
  // The answer has ended the hiding, so an active phase pushed from now on is shown again.
  node.push('call', ({ chat }) => ({ ...ringing(chat), phase: 'active' }))
  expect(shown()).toEqual(['active', 'tea'])
})

it('hides all calls when the node is locked, and names the one to leave, also if the user is just leaving it', () => {
  const node = fakeContract()
  const calls = createNodeCalls(node.client)
  for (const chat of ['tea', 'cake']) calls.watchChat(chat)
  node.push('call', ({ chat }) => ({
    ...ringing(chat),
    phase: chat === 'cake' ? 'active' : 'ringing-in',
  }))
  // Not awaited, so cake is still hidden as ended when hideAll runs. It must be named all the
  // same, while tea is only ringing and has nothing to hang up.
  void calls.leave('cake')
  expect(calls.hideAll()).toEqual(['cake'])
  expect(calls.overview()).toMatchObject({ active: null, incoming: [] })
})

it('has no calls if the node offers none', () => {
  const node = fakeContract()
  node.leaveUnsupported('call')
  const calls = createNodeCalls(node.client)
  calls.watchChat('tea')
  expect(calls.viewFor('tea')).toMatchObject({ phase: 'idle', unavailable: 'no-calls' })
})
