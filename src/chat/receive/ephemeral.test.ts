/*
 * Feeds short-lived events to handleEphemeralEvent and checks which service receives them, or what
 * is sent in reply. Each of these tests builds a Writer whose ports are replaced by small fakes,
 * and reads the outcome from the recorded calls or from the fake relay. Several fakes read
 * variables that the test changes on the way, so the order of steps within a test matters. The
 * last test stands apart and checks how clientPlatform reads a user agent.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createChat } from '@test/support/chat/guest'
import { Writer } from '@test/support/chat/writer'
import { buildTypingIndicatorEnvelope } from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import { clientPlatform } from '@/platform/client-platform'
import { fakeSync } from '@test/support/fakes/chat-ports'
import type { ChatPorts } from '../ports'
import { startFiles } from '../start/files'
import { handleEphemeralEvent } from './ephemeral'

vi.mock(import('../rotation/epochs'), async (original) => ({
  ...(await original()),
  // The other exports of the module stay as they are; only this function is replaced, and it
  // reports 0 without doing any work.
  restoreKeyEpochs: async () => 0,
}))
vi.mock(import('../membership/assembly'), async (original) => ({
  ...(await original()),
  ensureChatAssembled: async () => {},
}))

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

it('dispatches each kind of ephemeral event to its service', async () => {
  const calls = { handleEvent: vi.fn() }
  const handleSyncEnvelope = vi.fn()
  const ports = { calls } as unknown as Partial<ChatPorts>
  const { service } = await Writer.named('anna', { ports })
  service.sync = fakeSync({ handleSyncEnvelope })
  // This has to come before the spy below, which needs an existing fileService to attach to.
  startFiles(service, 'device')
  const handleBlobFrame = vi.spyOn(service.fileService!, 'handleBlobFrame')
  const take = (T: string, members: object = {}) =>
    handleEphemeralEvent(service, { T, S: 'did', ...members }, 'chat')

  // The seven codes must add up: three go to calls, one to sync, two to the file service, and the
  // unknown 'XX' only causes a warning. As the warning is expected exactly once, a known code that
  // fell through would fail the test as well.
  for (const code of ['CJ', 'CS', 'CQ', 'BRQ', 'BRC', 'CSA', 'XX']) await take(code)
  expect(calls.handleEvent.mock.calls.map(([, { T }]) => T as string)).toEqual(['CJ', 'CS', 'CQ'])
  expect(handleSyncEnvelope).toHaveBeenCalledOnce()
  expect(handleBlobFrame).toHaveBeenCalledTimes(2)
  expect(console.warn).toHaveBeenCalledExactlyOnceWith(expect.any(String), 'XX')
})

it('tells how long a call event took to arrive, whatever the clock of its sender', async () => {
  const calls = { handleEvent: vi.fn<NonNullable<ChatPorts['calls']>['handleEvent']>() }
  const { service } = await Writer.named('anna', { ports: { calls } as unknown as ChatPorts })
  // The sender's clock is ten minutes fast. `o` gives that offset in microseconds, while `sentAt`
  // is in milliseconds. With a delay of 60,000, `sentAt` is 540,000 ahead of our clock; taking off
  // the 600,000 of skew puts it 60,000 in the past, which is the delay expected.
  const skew = 600_000
  for (const delay of [0, 60_000]) {
    const event = { T: 'CJ', S: 'did', o: skew * 1000 }
    await handleEphemeralEvent(service, event, 'chat', { sentAt: Date.now() + skew - delay })
    const { delayMs } = calls.handleEvent.mock.lastCall![2]
    // Comparing in units of ten seconds, 0 and 6, leaves room for the few milliseconds that the
    // test itself takes.
    expect(Math.round(delayMs! / 10_000)).toBe(delay / 10_000)
  }
})

it('labels a typing member by nickname and falls back to the end of their DID', async () => {
  const nickname = vi.fn(() => 'Bobby' as string | undefined)
  const { service } = await Writer.named('anna', { ports: { nickname } })
  const told = vi.spyOn(service.state.activityService, 'handleIncoming')
  const did = 'did:kiv:avatar-12345678'
  const type = (on: boolean) =>
    handleEphemeralEvent(service, buildTypingIndicatorEnvelope(did, 'typing', on), 'chat')
  await type(true)
  // The nickname changes between two events on the same service, so the second label is right only
  // if the name is looked up for each event. The fallback is the last eight characters of the DID.
  nickname.mockReturnValue(undefined)
  await type(false)
  expect(told.mock.calls).toEqual([
    ['chat', did, 'Bobby', 'typing', true],
    ['chat', did, '12345678', 'typing', false],
  ])
})

it('answers presence queries in direct chats unless hidden or in economy mode, and always from our own devices', async () => {
  // The fakes below read `settings` and `storageChat` at each call, so changing them later alters
  // what the running service sees.
  const settings = { presenceMode: 'full' }
  let storageChat = ''
  const account = {
    awaitsSettings: () => false,
    syncEnabled: () => true,
    storageChat: async () => storageChat,
    scheduleVaultUpdate() {},
  }
  const identity = { settings: () => settings }
  const ports = { account, identity } as unknown as Partial<ChatPorts>
  const [anna, boris] = [await Writer.named('anna', { ports }), await Writer.named('boris')]
  await anna.db.createDefaultLocalUser()
  const query = (chatId: string, { avatar }: Writer, members: Partial<ProtocolEvent> = {}) =>
    handleEphemeralEvent(anna.service, { T: 'PR', S: avatar.did, pq: 'query', ...members }, chatId)

  const target = { chatType: 'direct', targetDid: boris.avatar.did, inviteMode: 'closed' } as const
  const direct = await createChat(anna, { ...target, encryptionMode: 'enhanced' })
  const group = await createChat(anna)
  // Creating the chats may have sent envelopes of its own, which would spoil the check that
  // nothing is sent.
  anna.relay.sent.length = 0
  await query(direct, boris)
  expect(await anna.sent()).toEqual([])
  await anna.seat(direct, boris)
  // The seat was written to the database, so the cache has to be loaded again before the service
  // knows Boris as a member. The same query that got no reply above is answered now.
  await anna.service.state.membershipCache.loadFromDB(direct, anna.db)
  await query(direct, boris)
  // Taking the answer out with `pop` leaves the list empty for the checks that follow.
  expect(await anna.opened(anna.relay.sent.pop()!)).toMatchObject({
    T: 'PR',
    pa: 'query',
    cl: 'web',
  })

  // An event with `pa` is itself an answer and gets no reply, even though `pq` is set too.
  // Otherwise two clients could go on answering each other.
  await query(direct, boris, { pa: 'answer' })
  await query(group, anna)
  for (const mode of ['hidden', 'economy']) {
    settings.presenceMode = mode
    await query(direct, boris)
  }
  expect(await anna.sent()).toEqual([])
  // The group now counts as Anna's storage chat, so a query there comes from her own device. It is
  // answered although `presenceMode` is still 'economy' from the loop, and although the same query
  // got no reply before.
  storageChat = group
  await query(group, anna)
  expect(await anna.sent()).toEqual(['PR'])
})

// The order of checks shows in these rows: the first agent names both Linux and Android and must
// give 'android'. The two Macintosh rows have the same text, so only the touch points, 5 against
// 0, tell 'ios' from 'macos'.
it.each([
  ['Mozilla/5.0 (Linux; Android 14; Pixel 8)', 0, 'android'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 5, 'ios'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 0, 'macos'],
  ['Mozilla/5.0 (X11; FreeBSD amd64)', 0, 'linux'],
  ['curl/8', 0, undefined],
])(
  'detects the platform of user agent %s with %i touch points',
  (userAgent, maxTouchPoints, platform) => {
    expect(clientPlatform({ userAgent, maxTouchPoints })).toBe(platform)
  },
)
