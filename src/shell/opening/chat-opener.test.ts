/*
 * Runs the opener against fake store operations that write what they did to `done`, so that the
 * tests can compare the exact order of calls. The current identity is a reactive ref, which lets a
 * test supply it late and set off a waiting request. The last two tests use the installed opener,
 * whose watchers need an effect scope that can be stopped.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { sleep } from '@/base/sleep'
import { translate } from '@/locales'
import type { AvatarRow } from '@/storage/schema'
import { watchOnce } from '../watch-once'
import {
  type ChatOpener,
  createChatOpener,
  installChatOpening,
  type ChatOpenerDeps,
  routeChatOpenState,
} from './chat-opener'

const anna = { id: 'anna' } as AvatarRow
const boris = { id: 'boris' } as AvatarRow

const current = shallowRef<AvatarRow | null>(null)
let done: string[]
let deps: ChatOpenerDeps
let opener: ChatOpener
/** Overridden by tests in which an identity is bound to the chat or the lookup fails. */
let boundAvatar: ChatOpenerDeps['boundAvatar']

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue()
  done = []
  current.value = anna
  boundAvatar = async () => null
  const note = (verb: string) => async (avatar: AvatarRow, chat: string) =>
    void done.push(`${verb} ${chat} ${avatar.id}`)
  deps = {
    boundAvatar: (chat) => boundAvatar(chat),
    currentAvatar: () => current.value,
    whenAvatar: (callback) => watchOnce(() => current.value, callback),
    async adoptBound(avatar, chat) {
      // The identity changes before the first await, so the next request already compares its
      // bound identity with the new one.
      current.value = avatar
      await note('adopt')(avatar, chat)
    },
    connect: note('connect'),
    select: note('select'),
    isListed: () => false,
    assignPane() {},
  }
  opener = createChatOpener(deps)
})

const settled = () => sleep()

it('connects for the first chat and only selects later ones, each as the identity bound to it', async () => {
  boundAvatar = async (chat) => (chat === 'C' ? anna : boris)
  // The second "A" is already the target and does nothing. "undefined" clears the target, which is
  // why the second "B" is selected again. Boris is adopted once, as he is still current when "B"
  // opens.
  for (const chat of ['A', 'A', 'B', undefined, 'B', 'C']) await opener.show(chat)
  const first = ['adopt A boris', 'connect A boris', 'select B boris', 'select B boris']
  expect(done).toEqual([...first, 'adopt C anna', 'select C anna'])
})

it('opens only the most recently requested chat', async () => {
  // Without awaiting, the three requests overlap in the identity lookup. Each takes a higher turn,
  // so after the lookup only the third still matches and goes on.
  for (const chat of ['A', 'B', 'A']) void opener.show(chat)
  await settled()
  expect(done).toEqual(['connect A anna'])
})

it('waits for the first identity, then opens the last requested chat once', async () => {
  current.value = null
  for (const chat of ['A', 'B', 'A']) await opener.show(chat)
  current.value = anna
  await settled()
  // The wait calls back once, so a later change of identity must not open the chat again.
  current.value = boris
  await settled()
  expect(done).toEqual(['connect A anna'])
})

it('opens nothing if the user navigated away before there was an identity', async () => {
  current.value = null
  await opener.show('A')
  await opener.show(undefined)
  current.value = anna
  await settled()
  expect(done).toEqual([])
})

it('keeps a failure until another chat is requested', async () => {
  boundAvatar = () => Promise.reject(new Error('No storage'))
  await opener.show('A')
  const stateOf = (routeChat: string) =>
    routeChatOpenState({ routeChat, currentChat: 'C', failure: opener.failure.value })
  expect(opener.failure.value).toEqual({ chat: 'A', reason: translate('refusal.internal') })
  // "A" has the failure, "C" is the current chat, and "B" is neither, so it counts as still
  // opening.
  expect(['A', 'B', 'C'].map(stateOf)).toEqual(['failed', 'opening', 'open'])

  boundAvatar = async () => null
  await opener.show('B')
  expect(opener.failure.value).toBeNull()
})

it('ignores a late failure of a chat that the user navigated away from', async () => {
  let fail = (_error: Error): void => {}
  boundAvatar = () => new Promise((_, reject) => (fail = reject))
  // The lookup starts synchronously within `show`, so `fail` is set before the lookup is replaced
  // for "B".
  void opener.show('A')
  boundAvatar = async () => null
  await opener.show('B')
  fail(new Error('Late'))
  await settled()
  expect(opener.failure.value).toBeNull()
})

it('opens a missing chat once it is listed, and does not repeat what fails then', async () => {
  const isListed = shallowRef(false)
  const select = vi.fn(async () => Promise.reject(new Error('No storage')))
  const connect = () => Promise.reject(new Error('No such chat'))
  vi.spyOn(console, 'error').mockReturnValue()
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const installed = scope.run(() =>
    installChatOpening({ ...deps, connect, select, isListed: () => isListed.value }),
  )!
  await installed.show('A')
  await settled()
  expect(select).not.toHaveBeenCalled()

  isListed.value = true
  await settled()
  await settled()
  // The failed connection still counts as the first one, so the retry selects. When that fails
  // too, the chat is already listed, so the watched value does not change and no further retry
  // starts.
  expect(select.mock.calls).toEqual([[anna, 'A']])
  expect(installed.failure.value?.chat).toBe('A')
})

it('abandons an opening that is under way when its scope stops', async () => {
  const scope = effectScope()
  const opening = scope.run(() => installChatOpening(deps))!.show('A')
  // Stopping the scope requests no chat, which raises the turn while the lookup is pending. The
  // opening then returns before it connects.
  scope.stop()
  await opening
  expect(done).toEqual([])
})
