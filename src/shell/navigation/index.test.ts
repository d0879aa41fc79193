/*
 * Drives the navigation module with `navigate` calls and router moves, then checks the screen, the
 * URL, the callbacks and the log. A test that needs a URL first calls `followed`, which connects a
 * router with an in-memory history. The others run without a router, where `navigate` skips the
 * URL and changes only the location. Moves through `router.back()` finish after `navigate` has
 * resolved, so those tests wait for the screen with `vi.waitFor`.
 */
import { createMemoryHistory } from 'vue-router'
import { beforeEach, expect, it, vi } from 'vitest'
import { createAppRouter } from '@/app/router'

type Navigation = typeof import('.')

/** Re-imported for each test to reset the module's state. */
let page: Navigation
beforeEach(async () => {
  vi.resetModules()
  // The module logs through `console.info`. The spy silences it and records the lines, which the
  // invite link test reads.
  vi.spyOn(console, 'info').mockReturnValue()
  page = await import('.')
})

const screen = () => page.useNavigation().current.value.screen

async function followed(address = '/') {
  const router = createAppRouter(createMemoryHistory())
  // Must finish before `followRouter`, which reads the current route once and afterwards reacts
  // only to later navigations.
  await router.push(address)
  page.followRouter(router)
  return router
}

it('updates the URL and the location together, then notifies listeners', async () => {
  const router = await followed()
  const rechecked: string[] = []
  const openList = vi.fn()
  page.onChatRecheck((chat) => {
    // If this fails, the push below is skipped and `rechecked` lacks the chat, so the test fails
    // even if the error is caught on the way.
    expect(router.currentRoute.value.query).toEqual({ chatId: chat })
    rechecked.push(chat)
  })
  page.setOpenListHandler(openList)

  await page.navigate({ type: 'open-chat', chat: 'dev:a:1', from: 'share' })
  // Neither the URL nor the location changes this time, yet the chat is rechecked again. The next
  // call comes from "list", which is not a rechecked source, so two entries remain.
  await page.navigate({ type: 'open-chat', chat: 'dev:a:1', from: 'share' })
  await page.navigate({ type: 'open-chat', chat: 'dev:b:1', from: 'list' })
  expect(rechecked).toEqual(['dev:a:1', 'dev:a:1'])
  expect(screen()).toEqual({ kind: 'chat', chat: 'dev:b:1' })

  expect(openList).not.toHaveBeenCalled()
  await page.navigate({ type: 'open-list' })
  expect(openList).toHaveBeenCalledOnce()
  expect(router.currentRoute.value.fullPath).toBe('/')
})

it('goes back from a search hit to the results, without opening the list over them', async () => {
  const router = await followed('/?search=tea')
  const openList = vi.fn()
  page.setOpenListHandler(openList)
  await page.navigate({ type: 'open-chat', chat: 'dev:a:1', from: 'list' })
  // Only the browser's history tells the previous address.
  router.options.history.state.back = '/?search=tea'
  // Back from a chat normally asks for the list to open. With search results as the previous
  // address, `navigate` returns early, before it reaches that handler.
  await page.navigate({ type: 'back' })
  await vi.waitFor(() => expect(screen()).toMatchObject({ kind: 'search' }))
  expect(openList).not.toHaveBeenCalled()
})

it('returns from the settings to the invite they were opened from, not to its unjoined chat', async () => {
  const invite = '/join/dev:a:1?key=x'
  const router = await followed(invite)
  await page.navigate({ type: 'open-settings', section: 'sound' })
  router.options.history.state.back = invite
  // The settings carry chat dev:a:1, so the transition alone would end in that chat. The previous
  // address is an invite, which makes `navigate` go back in the history instead.
  await page.navigate({ type: 'close-settings' })
  await vi.waitFor(() => expect(screen()).toMatchObject({ kind: 'join', chat: 'dev:a:1' }))
})

it("opens the chat list when the browser's Back leaves the settings, but not when a chat is chosen", async () => {
  const router = await followed('/?chatId=c1')
  const openList = vi.fn()
  page.setOpenListHandler(openList)
  await page.navigate({ type: 'open-settings', section: 'sound' })
  // This uncovers c1 from behind the settings just as `router.back()` does below, but a push
  // reports no negative delta, so `followRouter` leaves the list alone.
  await page.navigate({ type: 'open-chat', chat: 'c1', from: 'list' })
  expect(openList).not.toHaveBeenCalled()
  await page.navigate({ type: 'open-settings', section: 'sound' })
  router.back()
  await vi.waitFor(() => expect(screen()).toEqual({ kind: 'chat', chat: 'c1' }))
  expect(openList).toHaveBeenCalledOnce()
})

it('follows URL changes, but ignores an aborted navigation', async () => {
  const router = await followed('/?chatId=c1')
  expect(screen()).toEqual({ kind: 'chat', chat: 'c1' })
  router.beforeEach(({ query }) => query['chatId'] !== 'refused')
  // A refused navigation still reaches `afterEach`, with the refused route and a failure. Without
  // the check for the failure, the screen would become that chat.
  await router.push('/?chatId=refused')
  expect(screen()).toEqual({ kind: 'chat', chat: 'c1' })
  await router.push('/?chatId=c2')
  expect(screen()).toEqual({ kind: 'chat', chat: 'c2' })
})

it('notifies listeners when a standalone page replaces the main screen', async () => {
  const left = vi.fn()
  const stop = page.onLeavePages(left)
  await page.navigate({ type: 'open-page', page: 'network' })
  await page.navigate({ type: 'open-page', page: 'memory' })
  expect(left).toHaveBeenCalledOnce()
  stop()
  // Returns to the main screen, so that the next page would notify a listener that is still
  // registered. Otherwise the last check would pass even if `stop` did nothing.
  await page.navigate({ type: 'open-list' })
  await page.navigate({ type: 'open-page', page: 'network' })
  expect(left).toHaveBeenCalledOnce()
})

it('never logs the secrets of an invite link', async () => {
  await followed('/join/c1?key=secret#secret')
  // Leaving the invite logs a line that describes the join screen, the one place where its
  // parameters could slip in.
  await page.navigate({ type: 'joined', chat: 'c1' })
  const written = vi.mocked(console.info).mock.calls.flat().join()
  expect(written).toContain('c1')
  expect(written).not.toContain('secret')
})

it.each([
  ['/profile', '/?settings=account'],
  ['/profile/sound?chatId=c1#f', '/?chatId=c1&settings=sound'],
  ['/profile/nosuchsection', '/?settings=account'],
  ['/nowhere/at/all?x=1#f', '/'],
])('redirects %s to %s', async (address, target) => {
  expect((await followed(address)).currentRoute.value.fullPath).toBe(target)
})

it('hands the last 200 log lines to a new journal sink, and survives a sink that throws', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // Logs 250 lines, of which the journal drops the oldest 50, so the first one kept is for c51.
  for (let move = 1; move <= 250; move++) await page.navigate({ type: 'joined', chat: `c${move}` })
  // Throws on every line. An error that escaped would end the replay after one call instead of
  // 200.
  const sink = vi.fn<(line: string) => void>(() => expect.unreachable('a broken sink'))
  page.setJournalSink(sink)
  expect(sink).toHaveBeenCalledTimes(200)
  expect(sink.mock.calls[0]?.[0]).toMatch(/c51$/)

  await page.navigate({ type: 'open-list' })
  expect(sink).toHaveBeenCalledTimes(201)
})
