import { beforeEach, expect, it, vi } from 'vitest'
import { found } from '@test/support/chat/guest'
import { Writer } from '@test/support/chat/writer'
import { buildTypingIndicatorEnvelope } from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import { clientPlatform } from '@/platform/client'
import type { ChatPorts } from '../ports'
import { handleEphemeralEvent } from './ephemeral'

vi.mock(import('../rotation/epochs'), async (original) => ({
  ...(await original()),
  restoreKeyEpochs: async () => 0,
}))
vi.mock(import('../membership/assembly'), async (original) => ({
  ...(await original()),
  ensureChatAssembled: async () => {},
}))

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

it('hands signals to their service, unless they lack what it needs', async () => {
  const calls = { handleJoin: vi.fn(), handleQuery: vi.fn(), handleSignal: vi.fn() }
  const files = { handleBlobRequest: vi.fn(), handleBlobComplete: vi.fn(async () => {}) }
  const sync = { handleSyncEnvelope: vi.fn(), sessionOf: () => null }
  const ports = { calls, files, sync } as unknown as Partial<ChatPorts>
  const { service } = await Writer.named('anna', { ports })
  const take = (T: string, members: object = {}) =>
    handleEphemeralEvent(service, { T, S: 'did', ...members }, 'chat')

  for (const code of ['CJ', 'CS', 'CQ', 'BRQ', 'BRC', 'CSA', 'XX']) await take(code)
  await take('CS', { cid: 'call' })
  expect(calls.handleJoin).not.toHaveBeenCalled()
  expect(calls.handleSignal).not.toHaveBeenCalled()
  for (const handled of [
    calls.handleQuery,
    files.handleBlobRequest,
    files.handleBlobComplete,
    sync.handleSyncEnvelope,
  ])
    // prettier-ignore
    expect(handled).toHaveBeenCalledOnce()
  expect(console.warn).toHaveBeenCalledExactlyOnceWith(expect.any(String), 'XX')
  await take('CJ', { cid: 'call' })
  await take('CS', { cid: 'call', pd: 'offer' })
  expect(calls.handleJoin).toHaveBeenCalledWith('chat', expect.objectContaining({ cid: 'call' }))
  expect(calls.handleSignal).toHaveBeenCalledOnce()
})

it('names who is typing as well as it can', async () => {
  const nickname = vi.fn(() => 'Bobby' as string | undefined)
  const ports = { screens: { nickname } } as unknown as Partial<ChatPorts>
  const { service } = await Writer.named('anna', { ports })
  const told = vi.spyOn(service.state.activityService, 'handleIncoming')
  const did = 'did:kiv:avatar-12345678'
  const type = (on: boolean) =>
    handleEphemeralEvent(service, buildTypingIndicatorEnvelope(did, 'typing', on), 'chat')
  await type(true)
  nickname.mockReturnValue(undefined)
  await type(false)
  expect(told.mock.calls).toEqual([
    ['chat', did, 'Bobby', 'typing', true],
    ['chat', did, '12345678', 'typing', false],
  ])
})

it('says in direct chats only that somebody is there, and always to the own devices', async () => {
  const settings = { presenceMode: 'visible' }
  let storageChat = ''
  const account = {
    syncEnabled: () => true,
    storageChat: async () => storageChat,
    saveVaultSoon() {},
  }
  const identity = { current: () => null, settings: () => settings }
  const ports = { account, identity } as unknown as Partial<ChatPorts>
  const [anna, boris] = [await Writer.named('anna', { ports }), await Writer.named('boris')]
  await anna.db.createDefaultLocalUser()
  const query = (chatId: string, { avatar }: Writer, members: Partial<ProtocolEvent> = {}) =>
    handleEphemeralEvent(anna.service, { T: 'PR', S: avatar.did, pq: 'query', ...members }, chatId)

  const target = { chatType: 'direct', targetDid: boris.avatar.did, inviteMode: 'closed' } as const
  const direct = await found(anna, { ...target, encryptionMode: 'enhanced' })
  const group = await found(anna)
  anna.relay.sent.length = 0
  await query(direct, boris)
  expect(await anna.sent()).toEqual([])
  await anna.seat(direct, boris)
  await anna.service.state.membershipCache.loadFromDB(direct, anna.db)
  await query(direct, boris)
  expect(await anna.opened(anna.relay.sent.pop()!)).toMatchObject({
    T: 'PR',
    pa: 'query',
    cl: 'web',
  })

  await query(direct, boris, { pa: 'answer' })
  await query(group, anna)
  settings.presenceMode = 'hidden'
  await query(direct, boris)
  expect(await anna.sent()).toEqual([])
  storageChat = group
  await query(group, anna)
  expect(await anna.sent()).toEqual(['PR'])
})

it.each([
  ['Mozilla/5.0 (Linux; Android 14; Pixel 8)', 0, 'android'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 5, 'ios'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 0, 'macos'],
  ['Mozilla/5.0 (X11; FreeBSD amd64)', 0, 'linux'],
  ['curl/8', 0, undefined],
])('knows the platform of %s with %i touch points', (userAgent, maxTouchPoints, platform) => {
  expect(clientPlatform({ userAgent, maxTouchPoints })).toBe(platform)
})
