/*
 * Runs chat clients against a test relay and checks how a knock brings two people into a direct
 * chat: by a first offer, after one of them left, was removed or deleted the chat, and after a
 * device lost it. Most tests build on a chain of helpers. `acquaintances` gives Anna and Boris a
 * common chat, `offer` founds a direct chat and prepares its knock, `acceptNext` answers on the
 * other side, and `directChat` runs all of these. A test then usually waits until both have joined
 * or have read the same texts.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { DEVELOPMENT_POOL } from '@dev/relay/pool'
import type { Relay } from '@dev/relay/relay'
import { ChatClient } from '@test/support/chat/chat-client'
import { untilAllRead, untilJoined } from '@test/support/chat/group'
import { MemoryStorage } from '@test/support/memory-storage'
import { until } from '@test/support/until'
import { moveDate, useVirtualTime } from '@test/support/virtual-time'
import { addressFor, testPool, testRelay } from '@test/support/relay/relay-client'
import { sleep } from '@/base/sleep'
import { buildDirectRefused } from '@/protocol/contact/knock-messages'
import { chatIsLeft } from '@/storage/log/events'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { LEAVING_GRACE_MS } from '@/sync/participation'
import { acceptKnock, acceptLastOfferOf } from './accept-knock'
import { declineKnock } from './decline-knock'
import {
  cardOfMember,
  type DirectKnockParams,
  knockForDirect,
  knockUntilJoined,
  sealKnockToPeer,
} from './direct-knocks'
import { knockDirectInWindow } from './direct/knock-direct-in-window'
import { followSilentPeer, offerLostChat } from './direct/offer-again'
import { createKnockFeed } from './feed'
import { pendingKnocks } from './inbox/knock-rows'

const PICTURE = `data:image/png;base64,${'A'.repeat(9000)}`

/** Two members of a common chat, each with a mailbox. */
async function acquaintances(relay: Relay) {
  const people = await Promise.all(
    ['anna', 'boris'].map(async (name) => (await ChatClient.named(name, relay)).openMailbox(relay)),
  )
  const [anna, boris] = people as [ChatClient, ChatClient]
  const common = await anna.create({ chatName: 'Common' })
  await anna.admit(boris, common)
  // The common chat is where `offer` looks up the peer's card, so both must be in it before a test
  // goes on.
  await untilJoined(common, people)
  return { anna, boris, common }
}

/** Founds a direct chat, and prepares the knock that offers it. */
async function offer(
  from: ChatClient,
  to: ChatClient,
  common: string,
  poolSlug = 'dev',
): Promise<DirectKnockParams> {
  const chat = { chatType: 'direct', chatName: 'Boris', targetDid: to.did, poolSlug } as const
  // The chat exists on the founder's side before any knock is sent. The knock carries its id and
  // keys to the other person.
  const chatId = await from.create(chat)
  const confirmed = { purpose: 'direct-knock', confirmed: true } as const
  return {
    avatarId: from.avatar.id,
    avatarDid: from.did,
    avatarName: from.avatar.name,
    card: (await cardOfMember(from.db, common, to.did))!,
    chatId,
    chatName: 'Boris',
    ...(await from.service.keys.chatKeys.exportDualKeys(chatId, confirmed)),
    encryptionMode: 'enhanced',
  }
}

/** Accepts the request that the person is shown, which offers the chat. */
async function acceptNext({ db, service }: ChatClient, chat: string): Promise<void> {
  // The feed serves only to find what the user would be shown, so its actions are mocks that do
  // nothing.
  const feed = createKnockFeed({ db, accept: vi.fn(), decline: vi.fn(), send: vi.fn() })
  const shown = await until(async () => {
    await feed.refresh()
    // Throws while the feed is empty, which makes `until` try again.
    return feed.peek()[0]!.id
  })
  // Accepting yields the id of the chat that was entered, so a request for some other chat fails
  // here.
  expect(await acceptKnock(service, shown)).toBe(chat)
}

/** Two members of a common chat who also have a direct one, which Anna founded. */
async function directChat(relay?: Relay) {
  const people = await acquaintances(relay ?? (await testRelay()))
  const { anna, boris, common } = people
  const params = await offer(anna, boris, common)
  // Resolves without waiting for Boris to join, unlike `knockUntilJoined`, so he can accept in the
  // next step.
  await knockForDirect(anna.service, params)
  await acceptNext(boris, params.chatId)
  await untilJoined(params.chatId, [anna, boris])
  return { ...people, chat: params.chatId, params }
}

/** Removes a person from the chat, and waits until they know. */
async function remove({ service }: ChatClient, { db, did }: ChatClient, chat: string) {
  await service.removeParticipant(chat, did)
  // Reads the database of the person removed, not of the one who removes them. A knock sent before
  // they know would not be a request to come back.
  const seat = () => db.getIntroductionByDid(chat, did)
  await until(async () => expect(await seat()).toMatchObject({ isActive: false }))
}

it('still has the card of a member who has changed their hot key', async () => {
  const { anna, boris, common } = await acquaintances(await testRelay())
  await boris.rotateHotKey()
  // Taken after the rotation, so the old card cannot match. Anna has to learn the new key through
  // the common chat, hence the polling below.
  const hotPublicKey = await boris.service.keys.hotKeys.publicKey(boris.avatar.id)
  await until(async () =>
    expect(await cardOfMember(anna.db, common, boris.did)).toMatchObject({ hotPublicKey }),
  )
})

it('offers a direct chat with a long note, and brings the peer into it', async () => {
  const relay = await testRelay()
  relay.set({ difficulty: 4 })
  const { anna, boris, common } = await acquaintances(relay)
  // Both carry a large picture, so the offer is tested with bulky avatars on either side.
  for (const { db, avatar } of [anna, boris]) await db.avatars.update(avatar.id, { image: PICTURE })
  const params = await offer(anna, boris, common)
  await anna.say(params.chatId, 'Before')
  // The note is cut to 280 characters, not bytes: this letter takes two bytes in UTF-8, so 300 of
  // them are 600 bytes and the 280 that arrive are 560. The promise is not awaited here because it
  // settles only after Boris has accepted.
  const joined = knockUntilJoined(anna.service, { ...params, note: 'Ы'.repeat(300) })

  const knock = await until(async () => {
    const [row] = await pendingKnocks(boris.db)
    expect(row).toBeDefined()
    return row!
  })
  expect(knock).toMatchObject({ senderDid: anna.did, content: { note: 'Ы'.repeat(280) } })
  expect(await acceptKnock(boris.service, knock.id)).toBe(params.chatId)
  // The first call has answered the knock, so a second one finds nothing pending and must not join
  // again.
  await expect(acceptKnock(boris.service, knock.id)).rejects.toThrow('no knock to answer')
  expect(await joined).toBe(true)
  // Boris has gone back to the chat list before the message arrives.
  const row = () => boris.db.chats.get(params.chatId)
  // The one unread message is 'Before', which Anna wrote while she was still alone in the chat.
  await until(async () => expect(await row()).toMatchObject({ unreadCount: 1 }))
  await boris.say(params.chatId, 'Hello')
  await untilAllRead(params.chatId, [anna, boris], ['Before', 'Hello'])
})

it('announces the peer without waiting for history, which is sent only to members', async () => {
  const { anna, boris, common } = await acquaintances(await testRelay())
  const joined = knockUntilJoined(anna.service, await offer(anna, boris, common))
  const id = await until(async () => (await pendingKnocks(boris.db))[0]!.id)
  // This promise never settles, so the history never arrives. Accepting must finish and Anna must
  // see Boris join all the same.
  vi.spyOn(boris.service.opening, 'openChat').mockReturnValue(new Promise(() => {}))
  await acceptKnock(boris.service, id)
  expect(await joined).toBe(true)
})

it('dates a knock by the clock of the relay, and judges its age by that too', async () => {
  const { anna, boris, common } = await acquaintances(await testRelay())
  const params = await offer(anna, boris, common)
  // Two hours in microseconds: 2 × 3,600 × 1,000,000.
  const twoHours = 7_200_000_000
  // Both clients run in this process and share `clockOffsets`, so sender and recipient reckon with
  // the same offset. It is restored afterwards for the same reason: later tests use the object
  // too.
  const offset = vi.spyOn(clockOffsets, 'leastOffset').mockReturnValue(twoHours)
  onTestFinished(() => offset.mockRestore())
  const send = vi.spyOn(anna.service.wsAdapter.getPoolRouter(), 'sendKnockAwaitingVerdict')
  await knockForDirect(anna.service, params)
  const [frame] = send.mock.calls[0]!
  // `Date.now()` gives milliseconds, hence the factor of 1000. The frame must be dated two hours
  // before the local clock, give or take 60 seconds.
  expect(Math.abs(Date.now() * 1000 - twoHours - frame.ts)).toBeLessThan(60_000_000)
  // By the local clock the knock is two hours old on arrival, yet it is kept, as its age is judged
  // with the offset.
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
})

it('brings both into the chat of a declined request, which its sender has left since', async () => {
  const { anna, boris, common } = await acquaintances(await testRelay())
  const params = await offer(anna, boris, common)
  const { chatId: chat } = params
  const nextKnock = async ({ db }: ChatClient) =>
    until(async () => (await pendingKnocks(db))[0]!.id)
  await knockForDirect(anna.service, params)
  await declineKnock(boris.service, await nextKnock(boris))
  // Anna leaves after the decline, so accepting her offer later brings Boris into a chat that she
  // is no longer in.
  await anna.service.leaveChat(chat)

  const current = vi.spyOn(boris.service.ports.identity, 'current')
  // Another identity is current for a moment. The offer went to Boris's usual one, so nothing may
  // be accepted under this one.
  current.mockReturnValue({ ...boris.avatar, id: 'work', did: 'did:kiv:avatar-work' })
  expect(await acceptLastOfferOf(boris.service, anna.did)).toBeUndefined()
  current.mockRestore()
  expect(await acceptLastOfferOf(boris.service, anna.did)).toBe(chat)
  await boris.say(chat, 'Hello')
  // Boris is in the chat by now but Anna is not, so he needs a knock of his own to bring her back.
  await knockDirectInWindow(boris.service, { to: anna.did, chat, name: 'Anna', confirmed: true })
  await acceptKnock(anna.service, await nextKnock(anna))
  await untilAllRead(chat, [anna, boris], ['Hello'])
})

it('lets the sender of a request back in who left before it was accepted, and wrote again', async () => {
  useVirtualTime()
  const { anna, boris, common } = await acquaintances(await testRelay())
  const { chatId: chat, ...params } = await offer(anna, boris, common)
  await knockForDirect(anna.service, { chatId: chat, ...params })
  // The request must have reached Boris before Anna leaves, or the test would not cover an offer
  // that has gone stale.
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
  await anna.service.leaveChat(chat)
  // This second knock asks for a way back into the chat that she has just left.
  await knockDirectInWindow(anna.service, { to: boris.did, chat, name: 'Boris', confirmed: true })
  const { opening } = boris.service
  // Bound before the spy replaces the method. Otherwise the mock below would call itself.
  const open = opening.openChat.bind(opening)
  // The history, with Anna's exit, takes a while to arrive.
  vi.spyOn(opening, 'openChat').mockImplementation(async (...params) => {
    // The mock resolves at once, while the opening itself begins 3 seconds later. In between,
    // Boris has accepted without knowing of Anna's exit.
    setTimeout(() => void open(...params), 3000)
  })
  await acceptNext(boris, chat)
  // Read from Anna's own database: she must count as back in the chat without having accepted
  // anything.
  await until(async () => expect(chatIsLeft(await anna.db.chats.get(chat))).toBe(false))
})

it('asks the sender of a request back who left before it was accepted, and had sent no invite', async () => {
  useVirtualTime()
  const { anna, boris, common } = await acquaintances(await testRelay())
  // With her picture, the chat's first events are too large for the request.
  await anna.db.avatars.update(anna.avatar.id, { image: PICTURE })
  const { chatId: chat, ...params } = await offer(anna, boris, common)
  await knockForDirect(anna.service, { chatId: chat, ...params })
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
  await anna.service.leaveChat(chat)

  await acceptNext(boris, chat)
  await boris.say(chat, 'Hello')
  // The test sends no knock for Boris. His client has to ask Anna back by itself, and she then has
  // a request to accept.
  await acceptNext(anna, chat)
  await untilAllRead(chat, [anna, boris], ['Hello'])
})

it('asks the sender of a request back who left over a week before it was accepted', async () => {
  useVirtualTime()
  const relay = await testRelay()
  const { anna, boris, common } = await acquaintances(relay)
  const { chatId: chat, ...params } = await offer(anna, boris, common)
  // Announces Boris as invited before Anna leaves, which sets this case apart from the one without
  // an invite.
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did })
  await knockForDirect(anna.service, { chatId: chat, ...params })
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
  await anna.service.leaveChat(chat)
  // Moves the date by the whole grace period, after which evaluating her participation yields
  // 'departed' instead of a chat she has merely left.
  moveDate(LEAVING_GRACE_MS)
  expect(await anna.service.evaluateParticipation(chat)).toBe('departed')

  await acceptNext(boris, chat)
  // The id is kept to count below how often this message reached the relay.
  const id = await boris.say(chat, 'Better late than never')
  await acceptNext(anna, chat)
  await untilAllRead(chat, [anna, boris], ['Better late than never'])
  // Anna's exit must not cost Boris his seat for a moment, after which his message would be sent again.
  expect(relay.frames.filter((frame) => frame.dir === 'in' && frame.id === id)).toHaveLength(1)
})

it('brings a removed peer back who asks for it, once the other person agrees', async () => {
  const { anna, boris, chat } = await directChat()

  const back = { to: anna.did, chat, name: 'Anna', confirmed: true }
  const said: string[] = []
  // The second round shows that a request answered earlier does not stand in the way of a new one
  // for the same chat.
  for (const text of ['Back', 'Back again']) {
    await remove(anna, boris, chat)
    await knockDirectInWindow(boris.service, back)
    await acceptNext(anna, chat)
    await untilJoined(chat, [anna, boris])
    await boris.say(chat, text)
    said.push(text)
    // The list grows with each round, so what was said before a removal must still be there after
    // the return.
    await untilAllRead(chat, [anna, boris], said)
  }
})

it.each([false, true])(
  'asks to come back until the other person is there to hear it (invited again before: %s)',
  async (isInvited) => {
    useVirtualTime()
    const { anna, boris, chat } = await directChat()
    await remove(anna, boris, chat)
    // With an invite, Anna's side already expects Boris when his request arrives. Without one,
    // accepting the request has to be enough.
    if (isInvited) await anna.service.announceInvitee(chat, { inviteeDid: boris.did })
    // On each side the first `take` yields null and later calls run as usual, so the return must
    // not hang on a single try.
    for (const { service } of [anna, boris])
      vi.spyOn(service.ports.knocks!, 'take').mockResolvedValueOnce(null)
    await knockDirectInWindow(boris.service, { to: anna.did, chat, name: 'Anna', confirmed: true })
    await acceptNext(anna, chat)
    await untilJoined(chat, [anna, boris])
  },
)

it('lets the founder back into a direct chat each time that they have left and deleted it', async () => {
  useVirtualTime()
  const { anna, boris, chat } = await directChat()
  const seat = () => boris.db.getIntroductionByDid(chat, anna.did)
  const texts: string[] = []
  for (const time of ['first', 'second', 'third']) {
    await anna.service.leaveChat(chat)
    // Boris must have seen the exit, since it is a departed person whom he asks back below.
    await until(async () => expect(await seat()).toMatchObject({ isActive: false }))
    anna.service.opening.closeChat(chat)
    // Deletes Anna's copy, so she has to get the chat and its whole history back through the
    // knock.
    await anna.service.purgeChat(chat)

    await knockDirectInWindow(boris.service, { to: anna.did, chat, name: 'Anna', confirmed: true })
    await acceptNext(anna, chat)
    await until(async () => expect(await seat()).toMatchObject({ isActive: true }))
    // Texts from earlier rounds stay in the list: after the third round Anna must have read six,
    // four of them from before her last deletion.
    texts.push(`Welcome, ${time}`, `Back, ${time}`)
    await boris.say(chat, `Welcome, ${time}`)
    await anna.say(chat, `Back, ${time}`)
    await untilAllRead(chat, [anna, boris], texts)
  }
})

it('lets such a founder back also if their page closes before they have joined again', async () => {
  useVirtualTime()
  const relay = await testRelay()
  const { anna, boris, chat } = await directChat(relay)
  await anna.service.leaveChat(chat)
  const seat = () => boris.db.getIntroductionByDid(chat, anna.did)
  await until(async () => expect(await seat()).toMatchObject({ isActive: false }))
  await anna.service.purgeChat(chat)

  await knockDirectInWindow(boris.service, { to: anna.did, chat, name: 'Anna', confirmed: true })
  // The request has to be in Anna's database before her connection is paused, or there would be
  // nothing to accept.
  await until(async () => expect(await pendingKnocks(anna.db)).toHaveLength(1))
  // With the connection paused, her acceptance is stored locally while her return cannot reach
  // Boris yet.
  relay.client('anna').pause()
  await acceptNext(anna, chat)
  // The restarted client must finish the join from what it stored. Nobody accepts a second time.
  await anna.restart()
  await until(async () => expect(await seat()).toMatchObject({ isActive: true }))
})

it('asks the user after all, and only once, if they cannot be brought back as they have requested', async () => {
  const { anna, boris, chat, params } = await directChat()
  await remove(anna, boris, chat)
  // Boris has asked to come back, so an offer of this chat from Anna would normally be taken
  // without asking him.
  await knockDirectInWindow(boris.service, { to: anna.did, chat, name: 'Anna', confirmed: true })
  const knocksThatAre = (status: string) => boris.db.knocks.where({ status }).count()
  // Counts the rows after each knock: first 0 marked 'repeat' and 1 pending, then 1 and 1. The
  // second knock is thus kept as a repeat instead of a second question.
  for (const repeats of [0, 1]) {
    // The wrong key makes the automatic return fail, which is what puts the request before the
    // user.
    await knockForDirect(anna.service, { ...params, contentKey: 'broken' })
    await until(async () => expect(await knocksThatAre('repeat')).toBe(repeats))
    await until(async () => expect(await knocksThatAre('pending')).toBe(1))
  }
})

it.for([
  ['creator', 0],
  ['other person', 1],
] as const)(
  'brings both back into a direct chat that they left over a week ago, if the %s asks',
  async ([, asking]) => {
    useVirtualTime()
    const { anna, boris, common, chat } = await directChat()
    // Boris leaves first, then Anna. Each exit is awaited in the other's database, so both know
    // that the chat is empty before the date moves.
    for (const [leaving, other] of [
      [boris, anna],
      [anna, boris],
    ] as const) {
      await leaving.service.leaveChat(chat)
      const seat = () => other.db.getIntroductionByDid(chat, leaving.did)
      await until(async () => expect(await seat()).toMatchObject({ isActive: false }))
    }

    moveDate(LEAVING_GRACE_MS)
    for (const { service, db } of [anna, boris]) {
      // Evaluated by hand on both sides, so that both have departed before either asks.
      await service.evaluateParticipation(chat)
      expect((await db.chats.get(chat))?.participation).toMatchObject({ state: 'departed' })
      // Without the common chat, the asker cannot look up the other person's card there.
      await service.purgeChat(common)
    }
    // The index picks the asker: 0 is falsy and stands for Anna, the creator, and 1 for Boris.
    const [asker, asked] = asking ? [boris, anna] : [anna, boris]
    const request = { to: asked.did, chat, name: asked.avatar.name, confirmed: true }
    await knockDirectInWindow(asker.service, request)
    await acceptNext(asked, chat)
    await untilJoined(chat, [anna, boris])
    await asker.say(chat, 'Back')
    await asked.say(chat, 'Welcome')
    await untilAllRead(chat, [anna, boris], ['Back', 'Welcome'])
  },
)

it.each([
  ['they do not have', false],
  ["is the deployment's, and which they have deleted", true],
])('brings the peer into a chat whose pool %s', async (_, isDefault) => {
  const work = { slug: 'work', key: 'Only for work' }
  const relay = await testRelay({ pools: [DEVELOPMENT_POOL, work] })
  const { anna, boris, common } = await acquaintances(relay)
  const router = anna.service.wsAdapter.getPoolRouter()
  // Only Anna's router is given this pool. Boris has to reach it through what accepting the
  // request gives him.
  const pool = await testPool(addressFor(relay, 'anna'), work)
  await router.addPool(pool)
  await router.connectToServer(pool.serverUrl, [pool.id])
  const defaultPool = { ...work, name: work.slug, serverUrl: pool.serverUrl }
  // Applies to the second case alone, where the pool is also the one that the deployment
  // configures.
  if (isDefault) vi.stubGlobal('__KIV_CONFIG__', { defaultPool })
  onTestFinished(() => void vi.unstubAllGlobals())
  const params = await offer(anna, boris, common, pool.slug)
  const joined = knockUntilJoined(anna.service, params)
  const id = await until(async () => (await pendingKnocks(boris.db))[0]!.id)
  await acceptKnock(boris.service, id)
  expect(await joined).toBe(true)
  await boris.say(params.chatId, 'Hello')
  await untilAllRead(params.chatId, [anna, boris], ['Hello'])
})

it('does not let a request pass a group off as a direct chat', async () => {
  const relay = await testRelay()
  const { anna, boris, common } = await acquaintances(relay)
  // The id of the group replaces that of the direct chat, while the other fields still describe a
  // direct chat.
  await knockForDirect(anna.service, { ...(await offer(anna, boris, common)), chatId: common })
  const id = await until(async () => (await pendingKnocks(boris.db))[0]!.id)
  await expect(acceptKnock(boris.service, id)).rejects.toThrow('does not offer a direct chat')
  // A failed acceptance does not use the request up: it stays pending.
  expect(await pendingKnocks(boris.db)).toHaveLength(1)
})

it.each([
  ['who founded it', 'anna'],
  ['who was invited to it', 'boris'],
] as const)('offers a direct chat again to a person %s and has lost it', async (_, name) => {
  useVirtualTime()
  // Storage that survives when the test empties `silentChats`, as it would survive a reloaded
  // page.
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const relay = await testRelay()
  const { chat, ...people } = await directChat(relay)
  const lost = people[name]
  const other = people[name === 'anna' ? 'boris' : 'anna']
  const { service } = other
  const { presence, silentChats, heardAt } = service.state
  // The peer seems to have come online a minute ago and is heard after that, so the chat does not
  // count as silent.
  const onlineSince = vi.spyOn(presence, 'onlineSince').mockReturnValue(Date.now() - 60_000)
  await until(() => expect(heardAt.has(chat)).toBe(true))
  await followSilentPeer(service, chat, 0)
  expect(silentChats.size).toBe(0)

  // So does somebody who was reported anew after a short interruption, once they are asked.
  heardAt.clear()
  const coordinator = service.syncCoordinator!
  const initiateSync = coordinator.initiateSync.bind(coordinator)
  // Resolves only once the peer's reply has been noted. That way `followSilentPeer` judges after
  // the reply and not before it.
  const asking = vi.spyOn(coordinator, 'initiateSync').mockImplementation(async (...request) => {
    await initiateSync(...request)
    await until(() => expect(heardAt.has(chat)).toBe(true))
  })
  await followSilentPeer(service, chat, 0)
  expect(silentChats.size).toBe(0)
  asking.mockRestore()

  // An old account file brings back the identity, but not the chat.
  const restored = await (await lost.device(name, relay)).openMailbox(relay)
  lost.fuse.blow()
  // They come back soon after they were last heard.
  onlineSince.mockReturnValue(Date.now() + 1000)
  await followSilentPeer(service, chat, 0)
  expect([...silentChats]).toEqual([chat])
  // A reloaded page does not repeat the offer.
  silentChats.clear()
  await followSilentPeer(service, chat, 0)
  expect([...silentChats]).toEqual([chat])
  await acceptNext(restored, chat)
  await service.sendMessage('Hello', chat)
  await untilAllRead(chat, [restored], ['Hello'])
  // The restored device has now been heard in the chat, which takes it off the list of silent
  // ones.
  await until(() => expect(silentChats.size).toBe(0))
  // One row in total, answered or not, so the second call above added no offer.
  expect(await restored.db.knocks.count()).toBe(1)

  // They lose it again soon, while this page is closed.
  await restored.say(chat, 'Here')
  await untilAllRead(chat, [other], ['Hello', 'Here'])
  const again = await (await restored.device(name, relay)).openMailbox(relay)
  restored.fuse.blow()
  heardAt.clear()
  // Online later than last heard once more, so the second loss is noticed although an offer went
  // out shortly before.
  onlineSince.mockReturnValue(Date.now() + 1000)
  await followSilentPeer(service, chat, 0)
  await acceptNext(again, chat)

  await service.leaveChat(chat)
  // The peer again counts as online and unheard, so it is the user's own leaving that keeps the
  // chat off the list.
  onlineSince.mockReturnValue(Date.now() + 7_200_000)
  await followSilentPeer(service, chat, 0)
  expect(silentChats.size).toBe(0)
})

it('asks a person into a direct chat also from a device that did not create it', async () => {
  const relay = await testRelay()
  const { anna, boris, common } = await acquaintances(relay)
  // Only the id is used. The prepared knock is never sent, so Boris can hear of the chat only
  // through `followSilentPeer`.
  const { chatId } = await offer(anna, boris, common)
  vi.spyOn(anna.service.state.presence, 'onlineSince').mockReturnValue(Date.now() + 1000)
  await followSilentPeer(anna.service, chatId, 0)
  await acceptNext(boris, chatId)
})

it('offers the old direct chat at once to a person who has lost it and asks for a new one', async () => {
  const relay = await testRelay()
  const { anna, boris, common, chat } = await directChat(relay)
  const restored = await (await boris.device('boris', relay)).openMailbox(relay)
  boris.fuse.blow()
  // The restored device has lost the common chat, so Anna's card is read from her own database and
  // put in place of what `offer` looked up.
  const card = (await cardOfMember(anna.db, common, anna.did))!
  const request = { ...(await offer(restored, anna, common)), card }
  // Written before Anna has joined, to check at the end that she still receives it.
  await restored.say(request.chatId, 'Are you there?')
  await knockForDirect(restored.service, request)

  // Anna has done nothing yet. Her client answered the request for a new chat by offering the old
  // one, which is what is accepted here.
  await acceptNext(restored, chat)
  await anna.say(chat, 'Here')
  await untilAllRead(chat, [anna, restored], ['Here'])
  await acceptNext(anna, request.chatId)
  await untilAllRead(request.chatId, [anna, restored], ['Are you there?'])
})

/** Two people of whom Anna has deleted their direct chat. */
async function deletedChat() {
  const people = await directChat()
  const { anna, boris, chat } = people
  await anna.service.leaveChat(chat)
  // Boris's view of Anna's seat. He must know that she has left before she deletes the chat and
  // the tests go on.
  const seat = () => boris.db.getIntroductionByDid(chat, anna.did)
  await until(async () => expect(await seat()).toMatchObject({ isActive: false }))
  await anna.service.purgeChat(chat)
  return people
}

it('offers the old direct chat also to a person who has deleted it and writes first', async () => {
  const { anna, boris, common, chat } = await deletedChat()
  // A message that waits for Anna in the old chat. It is what makes offering that chat worthwhile
  // when her request arrives.
  await boris.say(chat, 'Come back')

  const request = await offer(anna, boris, common)
  await knockForDirect(anna.service, request)
  await acceptNext(anna, chat)
  await untilAllRead(chat, [anna, boris], ['Come back'])
  // He need not be asked whether to let her in, and what she writes in the new chat arrives, too.
  await anna.say(request.chatId, 'Hello')
  await untilAllRead(request.chatId, [anna, boris], ['Hello'])
  expect(await pendingKnocks(boris.db)).toEqual([])
})

it('offers the old direct chat also to a person who has deleted it and asked for a new one first', async () => {
  const { anna, boris, common, chat } = await deletedChat()
  const request = await offer(anna, boris, common)
  await knockForDirect(anna.service, request)
  // At this point nothing waits for Anna in the old chat, so her first request simply stays with
  // Boris.
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
  await boris.say(chat, 'Come back')

  // The same request once more. Now a message waits in the old chat, so this time the repeat leads
  // to an offer.
  await knockForDirect(anna.service, request)
  await acceptNext(anna, chat)
  await untilAllRead(chat, [anna, boris], ['Come back'])
})

it('offers the old direct chat no second time while the first offer is still being repeated', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  const { anna, boris, common, chat } = await deletedChat()
  await boris.say(chat, 'Come back')
  const request = await offer(anna, boris, common)
  // Watches the knocks that Boris's client sends, which are the offers of the old chat.
  const knocks = vi.spyOn(boris.service.wsAdapter.getPoolRouter(), 'sendKnockAwaitingVerdict')
  await knockForDirect(anna.service, request)
  await until(() => expect(knocks).toHaveBeenCalledTimes(1))
  const now = Date.now()
  // `Date.now` stands still 61 seconds ahead while timers run on as usual, so the second request
  // looks like a later one although the first offer is still going.
  vi.spyOn(Date, 'now').mockReturnValue(now + 61_000)
  await knockForDirect(anna.service, request)
  // Both requests must have been stored, or the count of offers below would be checked before the
  // second one could cause any.
  await until(async () => expect(await boris.db.knocks.count()).toBe(2))
  // Leaves time for an unwanted second offer to go out before the count is checked again.
  await sleep(500)
  expect(knocks).toHaveBeenCalledTimes(1)
})

it('leaves a request to the user whose earlier note he has not read', async () => {
  const { anna, boris, common, chat } = await deletedChat()
  const request = await offer(anna, boris, common)
  await knockForDirect(anna.service, { ...request, note: 'It is urgent' })
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
  await boris.say(chat, 'Come back')
  // The repeated request carries no note. It brings about the offer of the old chat, but must not
  // replace or settle the earlier one.
  await knockForDirect(anna.service, request)
  await acceptNext(anna, chat)
  await untilAllRead(chat, [anna, boris], ['Come back'])
  await sleep(500)
  // An array must match in length too, so exactly one request is pending, and it is the one with
  // the unread note.
  expect(await pendingKnocks(boris.db)).toMatchObject([{ content: { note: 'It is urgent' } }])
})

it('leaves a person alone who has deleted the old direct chat if no message waits for them there', async () => {
  const { anna, boris, common, chat } = await deletedChat()
  // The relay is late to confirm his join.
  const joins = boris.db.messagesView
    .where({ chatId: chat })
    .and(({ type }) => type === 'avatar_introduction')
  // Boris's join now looks unsent, like a message that waits for Anna. It must not count as one.
  await joins.modify({ status: 'pending' })
  await knockForDirect(anna.service, await offer(anna, boris, common))
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
  // Tries the offer directly, and below through a peer who seems silent. Neither way may send a
  // knock.
  await offerLostChat(boris.service, (await pendingKnocks(boris.db))[0]!)
  vi.spyOn(boris.service.state.presence, 'onlineSince').mockReturnValue(Date.now() + 1000)
  await followSilentPeer(boris.service, chat, 0)
  await sleep(300)
  expect(await pendingKnocks(anna.db)).toEqual([])
})

it('stops knocking once the peer has refused', async () => {
  const relay = await testRelay()
  const { anna, boris, common } = await acquaintances(relay)
  const joined = knockUntilJoined(anna.service, await offer(anna, boris, common))
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
  // The expectation is attached before the refusal is sent, so the rejection finds a handler
  // whenever it comes.
  const refused = expect(joined).rejects.toMatchObject({ name: 'KnockRefused', code: 'blocked' })
  // Sends the refusal as a knock of its own, sealed to Anna's card from the common chat.
  await sealKnockToPeer(boris.service, {
    avatarId: boris.avatar.id,
    avatarDid: boris.did,
    ...(await cardOfMember(boris.db, common, anna.did))!,
    content: buildDirectRefused('blocked'),
  })
  await refused
})

it('stops knocking once the user has left the chat', async () => {
  const { anna, boris, common } = await acquaintances(await testRelay())
  const request = await offer(anna, boris, common)
  const joined = knockUntilJoined(anna.service, request)
  // The beacon must be under way before Anna leaves, so that it is her leaving that ends it.
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
  const ended = expect(joined).rejects.toThrow('we have left the chat')
  await anna.service.leaveChat(request.chatId)
  await ended
})

it('sends nothing that was still waiting for the other person when the user deleted the chat', async () => {
  useVirtualTime()
  const { anna, boris, chat } = await directChat()
  await anna.service.leaveChat(chat)
  const seat = () => boris.db.getIntroductionByDid(chat, anna.did)
  await until(async () => expect(await seat()).toMatchObject({ isActive: false }))
  // Anna has left, so this message is still waiting for her when Boris deletes the chat.
  await boris.say(chat, 'Deleted')
  await boris.service.leaveChat(chat)
  boris.service.opening.closeChat(chat)
  await boris.service.purgeChat(chat)

  await knockDirectInWindow(anna.service, { to: boris.did, chat, name: 'Boris', confirmed: true })
  await acceptNext(boris, chat)
  await untilJoined(chat, [anna, boris])
  await boris.say(chat, 'Hello')
  // 'Deleted' is missing from the list on purpose: after both are back, neither may see it.
  await untilAllRead(chat, [anna, boris], ['Hello'])
})

it('stops asking to come back once the user has deleted the chat', async () => {
  const { anna, chat, params } = await directChat()
  await anna.service.leaveChat(chat)
  // Started after Anna has left, so having left does not by itself end this beacon. Only deleting
  // the chat does.
  const joined = knockUntilJoined(anna.service, params)
  const ended = expect(joined).rejects.toThrow('we have left the chat')
  await anna.service.purgeChat(chat)
  await ended
})

// The last tests, because the dates of events never go back within a process.

it('lets a person back into a direct chat whose content was erased a week after they left it', async () => {
  const { anna, boris, common, chat } = await directChat()
  await boris.service.leaveChat(chat)
  const seat = () => anna.db.getIntroductionByDid(chat, boris.did)
  await until(async () => expect(await seat()).toMatchObject({ isActive: false }))

  // Only `Date` is faked, so timers and the relay keep running at their normal pace.
  vi.useFakeTimers({ toFake: ['Date'] })
  moveDate(LEAVING_GRACE_MS)
  onTestFinished(() => void vi.useRealTimers())
  // Run after the date has moved past the grace period, so that Boris's copy is erased before he
  // asks to come back.
  await boris.service.evaluateParticipation(chat)
  expect((await boris.db.chats.get(chat))?.participation).toMatchObject({ state: 'departed' })
  // They share no other chat.
  await boris.service.purgeChat(common)
  await knockDirectInWindow(boris.service, { to: anna.did, chat, name: 'Anna', confirmed: true })
  await acceptNext(anna, chat)
  await untilJoined(chat, [anna, boris])
  await boris.say(chat, 'Back')
  await anna.say(chat, 'Welcome')
  await untilAllRead(chat, [anna, boris], ['Back', 'Welcome'])
})

it('does not count old history as unread for a person who has lost the chat', async () => {
  const relay = await testRelay()
  const { anna, boris, chat, params } = await directChat(relay)
  await anna.say(chat, 'Read long ago')
  // Puts two grace periods between the first message and everything that follows.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * LEAVING_GRACE_MS })
  onTestFinished(() => void vi.useRealTimers())
  const restored = await (await boris.device('boris', relay)).openMailbox(relay)
  boris.fuse.blow()
  // The only message written after the device was restored, and so the only one that may count as
  // unread.
  await anna.say(chat, 'Are you there?')
  await knockForDirect(anna.service, params)
  await acceptNext(restored, chat)
  await untilAllRead(chat, [anna, restored], ['Read long ago', 'Are you there?'])
  const row = () => restored.db.chats.get(chat)
  // The restored device receives both messages, but its counter must show 1 and not 2.
  await until(async () => expect(await row()).toMatchObject({ unreadCount: 1 }))
})
