/*
 * Checks that the opener opens only the chat asked for last, holds a chat back until there is an
 * identity, and ties a failure to its own chat. The tests drive show() on a fresh opener whose
 * deps write their calls into done, so the expected arrays give both the calls and their order.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { AvatarRow } from '@/storage/schema'
import { watchOnce } from '../watch-once'
import { type ChatOpener, createChatOpener, type OpenerDeps, routeChatOpenState } from './opener'

const anna = { id: 'anna' } as AvatarRow
const boris = { id: 'boris' } as AvatarRow

const current = shallowRef<AvatarRow | null>(null)
let done: string[]
let opener: ChatOpener
/** Replaced where an identity is bound to a chat, or cannot be read. */
let boundAvatar: OpenerDeps['boundAvatar']

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue()
  done = []
  current.value = anna
  boundAvatar = async () => null
  // The push runs during the call itself, so done keeps the call order: adopt stands before
  // connect, although both are started in one Promise.all.
  const note = (verb: string) => async (avatar: AvatarRow, chat: string) =>
    void done.push(`${verb} ${chat} ${avatar.id}`)
  opener = createChatOpener({
    // Looks the variable up at each call, so a test can swap the answer after the opener is made.
    boundAvatar: (chat) => boundAvatar(chat),
    currentAvatar: () => current.value,
    whenAvatar: (callback) => watchOnce(() => current.value, callback),
    adoptBound: note('adopt'),
    connect: note('connect'),
    select: note('select'),
    assignPane() {},
  })
})

/**
 * A timer fires after the queued promise steps and Vue's watcher callbacks have run.
 */
const settled = () => new Promise((later) => setTimeout(later))

it('connects once, and then selects, also a chat that was left', async () => {
  boundAvatar = async () => boris
  // The second A equals the target and is skipped. Leaving with undefined clears the target, so
  // the last B counts as new, but it selects because the opener has connected once.
  for (const chat of ['A', 'A', 'B', undefined, 'B']) await opener.show(chat)
  expect(done).toEqual(['adopt A boris', 'connect A boris', 'select B boris', 'select B boris'])
})

it('opens only the chat asked for last', async () => {
  // Turns 1, 2 and 3 begin before any lookup ends. On resuming, only 3 is still the current turn.
  for (const chat of ['A', 'B', 'A']) void opener.show(chat)
  await settled()
  expect(done).toEqual(['connect A anna'])
})

it('waits for the first identity, and opens the last chat once', async () => {
  current.value = null
  for (const chat of ['A', 'B', 'A']) await opener.show(chat)
  current.value = anna
  await settled()
  current.value = boris
  await settled()
  expect(done).toEqual(['connect A anna'])
})

it('opens nothing for a chat that was left before there was an identity', async () => {
  current.value = null
  await opener.show('A')
  await opener.show(undefined)
  current.value = anna
  await settled()
  expect(done).toEqual([])
})

it('keeps a failure until another chat is asked for', async () => {
  boundAvatar = () => Promise.reject(new Error('No storage'))
  await opener.show('A')
  const stateOf = (routeChat: string) =>
    routeChatOpenState({ routeChat, currentChat: 'C', failure: opener.failure.value })
  expect(opener.failure.value).toEqual({ chat: 'A', reason: 'No storage' })
  expect(['A', 'B', 'C'].map(stateOf)).toEqual(['failed', 'opening', 'open'])

  boundAvatar = async () => null
  await opener.show('B')
  expect(opener.failure.value).toBeNull()
})

it('blames no chat for the failure of one that was left', async () => {
  let fail = (_error: Error): void => {}
  boundAvatar = () => new Promise((_, reject) => (fail = reject))
  void opener.show('A')
  // The pending promise was already taken by show('A'), which calls boundAvatar before its first
  // await, so this answer serves B alone.
  boundAvatar = async () => null
  await opener.show('B')
  fail(new Error('Late'))
  await settled()
  expect(opener.failure.value).toBeNull()
})
