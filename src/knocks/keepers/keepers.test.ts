/*
 * Exercises keeper requests end to end: a test relay carries the traffic between chat clients and
 * a development lobby, whose switches make it misbehave. setUp connects one account device to that
 * lobby and hands the pieces to the test. The tests then request or forge a keeper and look at the
 * stored records, knocks, grants and chat members. Much of the exchange runs in the background, so
 * they poll with until before they compare.
 */
import { onTestFinished, expect, test, vi } from 'vitest'
import { Lobby } from '@dev/keeper/lobby'
import type { KeeperSwitches } from '@dev/keeper/switches'
import { ChatClient } from '@test/support/chat/chat-client'
import { invite, join } from '@test/support/chat/joining'
import { AccountDevice } from '@test/support/chat/account-device'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import type { ChatDatabase } from '@/storage/database'
import { KnockInbox } from '../inbox/knock-inbox'
import { createKnocksPort } from '../knocks-port'
import { inviteBuddyToChat } from './invite-keeper'
import { saveKeeper } from './keeper-records'
import { createKeepersPort } from './keepers-port'
import { requestBuddyFromLobby } from './request-keeper'

async function setUp(switches: Partial<KeeperSwitches> = {}) {
  const relay = await testRelay()
  const anna = await AccountDevice.named('anna', relay)
  const lobby = await Lobby.start(relay.url)
  onTestFinished(() => lobby.stop())
  lobby.set(switches)
  // requestBuddyFromLobby takes the lobby's card from the runtime configuration, so this must be
  // in place before a test makes a request.
  vi.stubGlobal('__KIV_CONFIG__', { buddyLobby: lobby.card })
  vi.stubGlobal('location', { origin: 'https://kiv.example' })
  const { service, avatar } = anna.client
  // Both ports are set before the inbox starts, so a knock that arrives at once finds them.
  service.ports.knocks = createKnocksPort(service, new KnockInbox(service.db))
  service.ports.keepers = createKeepersPort(service)
  await service.startKnockInbox(avatar.id)
  return { relay, anna, lobby, service, db: service.db }
}

/**
 * Counts grants over all chats of the account, so zero means that no keeper was given access
 * anywhere.
 */
const grants = (db: ChatDatabase) => db.messagesView.where({ type: 'buddy_grant' }).count()

test('gets a keeper that serves the history of new chats while the owner is away', async () => {
  const { relay, anna, lobby, service } = await setUp()
  const steps: string[] = []
  const record = await requestBuddyFromLobby(service, { onStatus: (text) => steps.push(text) })
  expect(record).toMatchObject({ name: 'History Bot', autoInvite: true })
  // Only the first and the last two steps are compared, because the number of progress reports and
  // repeated knocks in between varies. The final empty text clears the status.
  expect([steps[0], ...steps.slice(-2)]).toEqual([
    'buddy.status_preparing',
    'buddy.status_registering',
    '',
  ])

  const keeper = (await lobby.keeperOf(anna.client.did))!.bot
  const classes = [{ encryptionMode: 'basic', inviteMode: 'open' }, { encryptionMode: 'enhanced' }]
  // The chats are prepared in parallel, and the guests are invited here because the owner must
  // still be online for it.
  const guests = await Promise.all(
    (classes as Parameters<ChatClient['create']>[0][]).map(async (creation, at) => {
      const chat = await anna.client.create(creation)
      // Creating a chat does not wait for the keeper to enter it, so the message is held back
      // until the keeper has the chat.
      await until(async () => expect(await keeper.service.db.chats.get(chat)).toBeDefined())
      await anna.client.say(chat, 'Tea?')
      // The keeper must have stored the message before the owner goes offline, or there would be
      // no history for it to serve.
      await until(async () =>
        expect(await keeper.service.db.eventsOfTypes(chat, ['M'])).toHaveLength(1),
      )
      const guest = await ChatClient.named(`guest ${at}`, relay)
      return { guest, invitation: await invite(service, anna.client.avatar, chat, guest.did) }
    }),
  )
  // 3,600,000 ms is one hour, longer than the test runs. The guests join after this, so the
  // message cannot come from the owner's device.
  relay.client('anna').cut({ outMs: 3_600_000 })
  for (const { guest, invitation } of guests) {
    await join(guest.service, guest.avatar, invitation)
    await until(async () =>
      expect(await guest.db.eventsOfTypes(invitation.chatId, ['M'])).toHaveLength(1),
    )
  }
})

test("tells the account's other devices of the keeper, whether or not they are online", async () => {
  const { relay, anna, service, db } = await setUp()
  const prepare = async ({ service: its }: ChatClient) =>
    void (its.ports.keepers = createKeepersPort(its))
  // This device exists before the request and the next one is added after it, which covers both
  // ways of learning about the keeper.
  const laptop = await anna.device('laptop', relay, { prepare })
  const { buddyDid } = await requestBuddyFromLobby(service)
  const later = await anna.device('later', relay, { prepare })
  // The one-element array also checks the length, so a keeper stored twice would fail here.
  for (const { client } of [laptop, later])
    await until(async () =>
      expect(await client.db.buddyBots.toArray()).toMatchObject([{ buddyDid, autoInvite: false }]),
    )
  // Only the device that made the request has autoInvite set. The others know the keeper but do
  // not invite it by themselves.
  expect(await db.buddyBots.toArray()).toMatchObject([{ buddyDid, autoInvite: true }])
})

test('invites nobody whom an altered account file calls a history bot', async () => {
  const { relay, anna, service, db } = await setUp()
  const mallory = await ChatClient.named('mallory', relay)
  // A direct chat makes this client a genuine contact, which still must not be enough to be
  // invited as a keeper.
  const direct = await anna.client.create({ chatType: 'direct', targetDid: mallory.did })
  await anna.client.admit(mallory, direct)
  await until(async () =>
    expect((await anna.client.members(direct)).map(({ name }) => name)).toContain('mallory'),
  )
  // The file's list of bots is not encrypted.
  const { id } = await saveKeeper(db, mallory.did)
  const chat = await anna.client.create()
  // The record exists and the invitation is confirmed, yet the call must reject with a message
  // that mentions storage.
  await expect(inviteBuddyToChat(service, id, chat, { confirmed: true })).rejects.toThrow('storage')
  // The one member left is the owner.
  expect(await anna.client.members(chat)).toHaveLength(1)
})

test.each([
  [{ assignment: 'wrong' }, 'wrong_owner'],
  [{ assignment: 'old' }, 'stale'],
  [{ crowded: true }, 'outsider did:kiv:avatar-somebody-else'],
] as const)('gives no access to a keeper with %o', async (switches, reason) => {
  const { service, db } = await setUp(switches)
  // No keeper is registered in these cases, so awaiting the request would hold up the test. The
  // empty handler keeps a late rejection from being reported as unhandled.
  requestBuddyFromLobby(service).catch(() => {})
  // The refusal may be logged as a warning or as an error, so the calls of both are searched for
  // exactly these arguments.
  const refused = ['[BuddyBot] Introduction refused:', reason]
  await until(() =>
    expect([
      ...vi.mocked(console.warn).mock.calls,
      ...vi.mocked(console.error).mock.calls,
    ]).toContainEqual(refused),
  )
  // The user can still accept it, as any other request for a chat.
  await until(async () => {
    expect(await db.knocks.where({ status: 'pending' }).count()).toBeGreaterThan(0)
    // System chats are left out of the count, as the account has its own.
    expect(await db.chats.filter(({ isSystem }) => !isSystem).count()).toBe(0)
  })
  expect([await grants(db), await db.buddyBots.count()]).toEqual([0, 0])
})

test('gives no access to a second keeper, nor without a request', async () => {
  const { service, db } = await setUp({ unasked: true })
  await requestBuddyFromLobby(service)
  // The unrequested knock has to arrive before the counts below mean anything. It stays pending,
  // for the user to decide.
  await until(async () => expect(await db.knocks.where({ status: 'pending' }).count()).toBe(1))
  // The single grant and record belong to the keeper that was requested.
  expect([await grants(db), await db.buddyBots.count()]).toEqual([1, 1])
})

test('explains that a silent lobby does not answer', async () => {
  const { service, db } = await setUp({ silent: true })
  // One second replaces the default of ten minutes. LobbyError uses its code as the message, which
  // is what toThrow matches.
  await expect(requestBuddyFromLobby(service, { capMs: 1000 })).rejects.toThrow('lobby-silent')
  expect(await db.buddyBots.count()).toBe(0)
})

test('does not take a lost connection for a missing lobby', async () => {
  const { relay, service } = await setUp()
  relay.client('anna').cut({ outMs: 3_600_000 })
  const router = service.wsAdapter.getPoolRouter()
  // The cut may take a moment to show in the router, and the request must start when no relay is
  // connected.
  await until(() =>
    expect(router.getConnections().map(({ status }) => status)).not.toContain('connected'),
  )
  // The configuration does name a lobby, so the code must be lobby-silent and not
  // lobby-unavailable. No capMs is passed, because knockAtLobby should give up before its first
  // knock.
  await expect(requestBuddyFromLobby(service)).rejects.toThrow('lobby-silent')
})
