import { describe, expect, it, onTestFinished, vi } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { ChatClient } from '@test/support/chat/chat-client'
import { makeIdentity } from '@test/support/identity'
import { invite, join } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import type { ProtocolEvent } from '@/protocol/types'

vi.setConfig({ testTimeout: 60_000 })

const soon = (check: () => Promise<void> | void) => until(check, 30_000)

/** Waits until all show the same messages, so many of them. */
const agree = (chat: string, clients: readonly ChatClient[], count: number) =>
  soon(async () => {
    const [first, ...others] = await Promise.all(clients.map((client) => client.messages(chat)))
    expect(first).toHaveLength(count)
    for (const list of others) expect(list).toEqual(first)
  })

const DAY = 24 * 3600 * 1000
const pause = (ms: number) => new Promise((later) => setTimeout(later, ms))

/** People in a closed chat of the first one, on a relay that keeps nothing. */
async function people(relay: Relay, ...names: string[]) {
  const all = await Promise.all(names.map((name) => ChatClient.named(name, relay)))
  const [founder, ...guests] = all as [ChatClient, ...ChatClient[]]
  const chat = await founder.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  await founder.say(chat, 'before you came')
  for (const guest of guests) await founder.admit(guest, chat)
  await agree(chat, all, 1)
  return { chat, all }
}

describe('a gap in a quiet chat closes by itself', () => {
  it('when a connection returns, also after it came and went', async () => {
    const relay = await testRelay()
    const { chat, all } = await people(relay, 'anna', 'boris', 'vera')
    const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
    for (let times = 0; times < 3; times++) {
      relay.client('vera').cut({ abrupt: true })
      await pause(1000)
    }
    await vera.service.markChatAsRead(chat)
    relay.client('vera').cut({ abrupt: true, outMs: 1500 })
    await anna.say(chat, 'one')
    await boris.say(chat, 'two')
    await agree(chat, all, 3)
    await soon(async () => expect(await vera.db.chats.get(chat)).toMatchObject({ unreadCount: 2 }))
  })

  it('when another relay takes over', async () => {
    const relay = await testRelay()
    await testRelay({ beside: relay.url })
    const { chat, all } = await people(relay, 'anna', 'boris')
    const [anna, boris] = all as [ChatClient, ChatClient]
    for (const { service } of all) service.wsAdapter.getPoolRouter().requestPeersFromAll()
    await soon(async () => expect(await boris.db.getCachedPeers()).toHaveLength(1))
    await boris.service.markChatAsRead(chat)
    relay.client('boris').cut({ abrupt: true, outMs: 60_000 })
    await anna.say(chat, 'one')
    await relay.stop()
    await anna.say(chat, 'two')
    await agree(chat, all, 3)
    await soon(async () => expect(await boris.db.chats.get(chat)).toMatchObject({ unreadCount: 2 }))
  })
})

it('somebody who came back is a member, also for those who hear of their leave last', async () => {
  const relay = await testRelay()
  const all = await Promise.all(['anna', 'boris'].map((name) => ChatClient.named(name, relay)))
  const [anna, boris] = all as [ChatClient, ChatClient]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(boris, chat)
  for (const each of all) await soon(async () => expect(await each.members(chat)).toHaveLength(2))
  const stop = relay.rule({ client: 'anna', type: 'envelope' }, 'drop')
  await boris.service.leaveChat(chat)
  const leave = await boris.db.firstEventOfType(chat, 'L')
  await relay.seen({ client: 'boris', type: 'ack', id: leave!.id })
  stop()

  const { inviteToken, inviterDid } = await invite(anna.service, anna.avatar, chat)
  await boris.db.reviveChat(chat, { participantAvatarId: boris.avatar.id })
  await boris.db.chats.update(chat, { inviteToken, inviterDid })
  await boris.service.ensureIntroduced(boris.avatar, chat)
  await boris.say(chat, 'here I am again')
  await agree(chat, all, 1)
  await boris.service.opening.requestSync(chat, { byHand: true })
  await soon(async () => expect(await anna.db.rawEvents.get(leave!.id)).toBeDefined())
  await boris.say(chat, 'did you miss me?')
  await agree(chat, all, 2)
  for (const each of all) await soon(async () => expect(await each.members(chat)).toHaveLength(2))
})

describe('the history of a closed chat', () => {
  /** Who sent frames of a class since then. */
  const senders = (relay: Relay, cl: 'q' | 'r', start: number) =>
    relay.frames
      .slice(start)
      .filter(({ dir, text }) => dir === 'in' && text.includes(`"cl":"${cl}"`))
      .map(({ client }) => client)

  it('is for members, and for those who left by themselves', async () => {
    const relay = await testRelay()
    const { chat, all } = await people(relay, 'anna', 'boris', 'vera')
    const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
    await anna.service.removeParticipant(chat, vera.did)
    await soon(async () => expect(await boris.members(chat)).toHaveLength(2))

    // A stranger who came by the keys, and somebody who was removed.
    const stranger = await ChatClient.named('stranger', relay)
    const { keys, classHint } = await invite(anna.service, anna.avatar, chat)
    await stranger.service.keys.chatKeys.importDualKeys(chat, keys!.metaKey, keys!.contentKey)
    const now = new Date()
    const row = { id: chat, name: '', createdAt: now, lastActivity: now, classHint }
    await stranger.db.chats.put({ ...row, unreadCount: 0, isArchived: false, isPinned: false })
    await pause(1000)
    const start = relay.frames.length
    stranger.service.subscribeAndSyncChats([chat])
    await vera.service.opening.requestSync(chat, { byHand: true })
    await pause(3000)
    expect(senders(relay, 'q', start)).toEqual(expect.arrayContaining(['stranger', 'vera']))
    // Neither gets anything of the members. Who was removed may still answer these.
    expect(senders(relay, 'r', start).filter((name) => name !== 'vera')).toEqual([])

    await boris.service.leaveChat(chat)
    await soon(async () => expect(await anna.members(chat)).toHaveLength(1))
    const later = relay.frames.length
    await boris.service.opening.requestSync(chat, { byHand: true })
    await soon(() => expect(senders(relay, 'r', later)).toContain('anna'))
  })
})

it('two identities of one device have the history of their chats, and nobody learns of both', async () => {
  const relay = await testRelay()
  const { chat, all } = await people(relay, 'anna', 'boris')
  const [anna, boris] = all as [ChatClient, ChatClient]
  const { service, db } = boris
  const other = await makeIdentity(db, 'other boris', service.keys.keyStore)
  const second = await anna.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  await anna.say(second, 'hello, other one')
  await join(service, other, await invite(anna.service, anna.avatar, second, other.did))
  await soon(async () => expect(await boris.messages(second)).toHaveLength(1))

  const heard: [string, string][] = []
  const { sync } = anna.service.ports
  const handleSyncEnvelope = sync.handleSyncEnvelope.bind(sync)
  sync.handleSyncEnvelope = (chatId: string, event: ProtocolEvent) => {
    if (event.S !== anna.did) heard.push([chatId, event.S])
    return handleSyncEnvelope(chatId, event)
  }
  for (const avatar of [boris.avatar, other]) {
    await service.ensureReady(avatar.id)
    relay.client('boris').cut({ abrupt: true, outMs: 1000 })
    for (const id of [chat, second]) await anna.say(id, `while ${avatar.name} is on screen`)
    await soon(async () => {
      for (const id of [chat, second])
        expect(await boris.messages(id)).toHaveLength((await anna.messages(id)).length)
    })
  }
  const names = new Map([
    [chat, boris.did],
    [second, other.did],
  ])
  expect(heard.length).toBeGreaterThan(0)
  for (const [chatId, sender] of heard) expect(sender).toBe(names.get(chatId))
})

it('what a relay threw away comes from the members', async () => {
  const relay = await testRelay()
  const { chat, all } = await people(relay, 'anna', 'boris')
  const [anna, boris] = all as [ChatClient, ChatClient]
  await pause(3000)
  const stop = relay.rule({ client: 'boris', type: 'envelope', chat }, 'evict')
  for (let each = 0; each < 6; each++) await anna.say(chat, `lost ${each}`)
  await pause(200)
  stop()
  await anna.say(chat, 'arrives')
  await soon(async () => expect(await boris.messages(chat)).toHaveLength(2))
  relay.client('boris').tellEvicted(3)
  await agree(chat, all, 8)
})

it('a chat with a limited history keeps nothing older, whatever the members offer', async () => {
  const relay = await testRelay()
  const { chat, all } = await people(relay, 'anna', 'boris')
  const [anna, boris] = all as [ChatClient, ChatClient]
  await boris.say(chat, 'a hundred days ago')
  await agree(chat, all, 2)
  const now = Date.now() + 100 * DAY
  onTestFinished(() => void vi.useRealTimers())
  vi.setSystemTime(now)
  await anna.say(chat, 'today')
  await agree(chat, all, 3)
  vi.setSystemTime(now + 60_000)

  const vera = await ChatClient.named('vera', relay)
  const stop = relay.rule({ client: 'vera', type: 'envelope' }, 'drop')
  await anna.admit(vera, chat)
  await vera.db.chats.update(chat, { retention: { horizonDays: 30 } })
  await soon(() => expect(vera.db.horizonMsOfChat?.(chat)).toBeGreaterThan(0))
  stop()
  for (const client of [vera, ...all]) {
    await client.service.opening.requestSync(chat, { byHand: true })
    await pause(1000)
  }
  await soon(async () => expect(await vera.members(chat)).toEqual(await anna.members(chat)))
  expect((await vera.messages(chat)).map(({ text }) => text)).toEqual(['today'])
  const log = await vera.db.rawEvents.where({ chatId: chat }).toArray()
  expect(log.filter(({ streamType }) => streamType === 'messages')).toHaveLength(1)
})
