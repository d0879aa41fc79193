/*
 * Checks that somebody who requests history under a replaced chat key gets the rotations he lacks,
 * and that this help stays bounded and tells refused guests nothing. A client misses a rotation
 * while it is cut off, or joins by a link older than the key. Its request reaches
 * helpOutdatedMember on the others, who answer after a random wait. Cutting clients off from the
 * relay decides who is left to help, and the time limits are chosen against the waits and pauses
 * in that code.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import {
  openGroupOf,
  groupOf,
  untilAllRead,
  untilJoined,
  untilQuiet,
} from '@test/support/chat/group'
import { chatWithHostile, HostileMember, inject, loggedEnvelope } from '@test/support/chat/hostile'
import { invite, join, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { useVirtualTime } from '@test/support/virtual-time'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { InviteService } from '@/invites/invite-service'
import { storedEventOf } from '../membership/membership-storage'
import { helpOutdatedMember } from './help-outdated-member'

it('helps a guest whose link is older than the key, and who requested history before he joined', async () => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  useVirtualTime()
  const { relay, chat, anna, boris, mallory } = await chatWithHostile()
  // Mallory's client serves here as an ordinary helper under the name Vera.
  const vera = mallory.client
  const { url } = await new InviteService(anna.service).generateInviteLink(chat)
  await anna.service.removeParticipant(chat, boris.did)
  await sleep(5000)
  // Only Vera can help, and only with what reaches her here.
  for (const name of ['anna', 'clara']) relay.client(name).cut({ outMs: Infinity })

  const clara = await ChatClient.named('clara')
  const invites = new InviteService(clara.service)
  await invites.joinChatWithInvite(await invites.parseInviteLink(url), clara.avatar)
  await clara.service.ensureIntroduced(clara.avatar, chat)
  const [join] = await clara.db.eventsOfTypes(chat, ['J'])
  // The since field has to be a number, or helpOutdatedMember returns before it waits for a join.
  const request = { T: 'CRQ', S: clara.did, D: 'phone', since: 0 }
  const sent = vi.spyOn(vera.service.wsAdapter, 'sendTransportEnvelopeNoAck')
  const sealed = await new HostileMember(clara, chat).seal(request)
  const { chatKeys, envelopes } = vera.service.keys
  const signed = (await storedEventOf(chat, JSON.stringify(sealed), chatKeys))!
  const usedKey = await envelopes.epochThatOpens(chat, sealed.e)
  // Not awaited, because it waits for Clara's join, which is injected only five seconds later.
  const helping = helpOutdatedMember(vera.service, chat, signed, usedKey)
  await sleep(5000)
  await inject(vera, await loggedEnvelope(clara, join!.id))

  const [genesis] = await anna.db.eventsOfTypes(chat, ['G'])
  await helping
  // The promise above resolves when the timer is set, not when it fires, so the resend starts at
  // least two seconds later.
  await until(() => expect(sent.mock.calls.map(([{ id }]) => id)).toContain(genesis!.id))
})

it.each(['first', 'second'])(
  'helps a guest whose link has the replaced %s key, and who joined before any member came',
  async (linkKey) => {
    useVirtualTime()
    const relay = await testRelay()
    const open = async (name: string) => (await ChatClient.named(name, relay)).openMailbox(relay)
    const [anna, boris, gleb] = [await open('anna'), await open('boris'), await open('gleb')]
    const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
    for (const guest of [boris, gleb]) await anna.admit(guest, chat)
    await untilJoined(chat, [anna, boris, gleb])
    // With this extra rotation, the link holds a key that is neither the first nor, after the
    // removal, the current one.
    if (linkKey === 'second') await anna.service.rotateChatKey(chat, 'test')
    const link = { ...(await invite(anna.service, anna.avatar, chat)), bootstrap: [] }
    await anna.service.removeParticipant(chat, gleb.did)
    await anna.say(chat, 'Welcome')
    // Boris needs the new key before all go offline, since he alone will come back to help.
    await untilAllRead(chat, [anna, boris], ['Welcome'])
    for (const name of ['anna', 'boris', 'gleb']) relay.client(name).cut({ outMs: Infinity })

    const vera = await open('vera')
    await join(vera.service, vera.avatar, link)
    await untilQuiet(relay)
    // Anna, who has made the key, stays away.
    relay.client('boris').cut()
    await untilAllRead(chat, [vera], ['Welcome'])
  },
)

it('answers a member as soon as he has the new key, although he had repeated his request before', async () => {
  useVirtualTime()
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  relay.client('boris').cut({ outMs: Infinity })
  await anna.service.rotateChatKey(chat, 'test')
  await anna.say(chat, 'Tea?')
  // The requests below are made at about 0, 1.1, 2.2, 3.3 and 4.4 seconds, so four of them precede
  // any envelope that is delayed by 4 seconds.
  relay.rule({ client: 'boris', type: 'envelope' }, { delay: 4000 })
  await untilQuiet(relay)

  const start = Date.now()
  relay.client('boris').cut()
  // In the end, he is told to wait, in an answer that he cannot open.
  for (let times = 0; times < 5; times++) {
    await boris.service.opening.requestSync(chat, { byHand: true })
    await sleep(1100)
  }
  await untilAllRead(chat, [boris], ['Tea?'])
  // After helping, a member pauses for 30 seconds (PAUSE_MS). A limit of 14 seconds rules out that
  // Boris had to wait for the end of that.
  expect(Date.now() - start).toBeLessThan(14_000)
})

it.each([
  ['the chat key first', ['chat', 'hot', 'hot']],
  ['the hot key first', ['hot', 'chat']],
])('tells a device that its owner has changed both keys on another one, %s', async (_, keys) => {
  useVirtualTime()
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna] = all
  const restored = await anna.device('restored', relay)
  // The copy is taken before the changes, so the device starts out with the old chat key and its
  // owner's old membership data.
  for (const table of ['chats', 'chatKeys', 'chatIntroductions', 'rawEvents'])
    await restored.db.table(table).bulkPut(await anna.db.table(table).toArray())
  relay.client('restored').cut({ outMs: Infinity })
  for (const key of keys)
    await (key === 'hot' ? anna.rotateHotKey() : anna.service.rotateChatKey(chat, 'test'))
  await untilQuiet(relay)
  // Boris remains as the only helper. He can still answer a request signed with a replaced hot
  // key, because the signature is checked against all proven keys of the member.
  relay.client('anna').cut({ outMs: Infinity })

  relay.client('restored').cut()
  const hotPublicKey = await anna.service.keys.hotKeys.publicKey(anna.avatar.id)
  await until(async () =>
    expect(await restored.db.getJoinedIntroduction(chat, '', anna.did)).toMatchObject({
      hotPublicKey,
    }),
  )
})

it('brings a member what he missed soon after he was given the key that he lacked', async () => {
  useVirtualTime()
  const relay = await testRelay()
  const open = async (name: string) => (await ChatClient.named(name, relay)).openMailbox(relay)
  const [anna, boris] = [await open('anna'), await open('boris')]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(boris, chat)
  await untilJoined(chat, [anna, boris])
  relay.client('boris').cut({ outMs: Infinity })
  await anna.service.rotateChatKey(chat, 'test')
  await anna.say(chat, 'Tea?')
  await untilQuiet(relay)

  // He requests the key by a knock, so it comes after the history, which he cannot open yet.
  relay.rule({ type: 'knock_terms' }, { delay: 100 })
  const start = Date.now()
  relay.client('boris').cut()
  // The gift leads to resumeWithKey, which retries the history that has been waiting and requests
  // a sync for the rest.
  await untilAllRead(chat, [boris], ['Tea?'])
  expect(Date.now() - start).toBeLessThan(14_000)
})

it('helps a guest who has deleted the chat for good, and returns by a link older than the key', async () => {
  const { relay, chat, all } = await openGroupOf(['anna', 'boris', 'gleb', 'vera'])
  const [anna, boris, gleb, vera] = all
  const link = await invite(anna.service, anna.avatar, chat)
  // The removal replaces the key that the link carries.
  await anna.service.removeParticipant(chat, gleb.did)
  await anna.say(chat, 'Welcome')
  await untilAllRead(chat, [anna, boris, vera], ['Welcome'])
  relay.client('gleb').cut({ outMs: Infinity })
  // Anna gives the key anew to those who join soon after.
  await sleep(660_000)
  await vera.service.leaveChat(chat)
  await untilQuiet(relay)
  await vera.service.purgeChat(chat)

  await rejoin(vera.service, vera.avatar, link)
  vera.service.subscribeAndSyncChats([chat])
  await untilAllRead(chat, [vera], ['Welcome'])
})

it('sends the key rotations ever less often to a member who goes on using the old key', async () => {
  useVirtualTime()
  const { relay, chat, anna, mallory } = await chatWithHostile()
  relay.client('mallory').cut({ outMs: Infinity })
  await anna.service.rotateChatKey(chat, 'test')
  const [rotation] = await anna.db.eventsOfTypes(chat, ['CK'])
  const sent = vi.spyOn(anna.service.wsAdapter, 'sendTransportEnvelopeNoAck')
  // With three members, help starts 2 to 2.6 seconds after a request and is followed by a pause of
  // 30, so at steps of 40 seconds no request meets a running timer. Only the guard can thin out
  // the help, and without it there would be about 20 repeats.
  for (let times = 0; times < 20; times++) {
    await inject(anna, await mallory.seal({ T: 'CRQ', S: mallory.did, D: `${times}`, since: 0 }))
    await sleep(40_000)
  }
  const repeats = sent.mock.calls.filter(([{ id }]) => id === rotation!.id).length
  expect(repeats).toBeGreaterThan(1)
  expect(repeats).toBeLessThan(10)
})

it('does not tell a refused guest who the members are when somebody is invited back after a removal', async () => {
  const { relay, chat, all } = await openGroupOf(['anna', 'boris', 'felix'])
  const [anna, boris, felix] = all
  const link = { ...(await invite(anna.service, anna.avatar, chat)), bootstrap: [] }
  await anna.service.setChatInviteMode(chat, 'closed')
  await anna.service.removeParticipant(chat, felix.did)
  await untilQuiet(relay)
  const kai = await ChatClient.named('kai', relay)
  // The chat is closed by now, so Kai is refused, but he still holds the old key from his link.
  await join(kai.service, kai.avatar, link)
  await untilQuiet(relay)

  // The invite opens in a new page, which requests history under the old key until he accepts.
  const personal = await invite(anna.service, anna.avatar, chat, felix.did)
  const back = await felix.restart()
  // Until Felix accepts, awaitedSince on his seat stops the help. It would otherwise go out within
  // these ten seconds, as its wait is 2 seconds plus at most 0.2 for each member.
  await sleep(10_000)
  await rejoin(back.service, back.avatar, personal)
  await untilJoined(chat, [anna, boris, back])
  await untilQuiet(relay)
  // Rotations resent under the old key would have been readable to Kai and could have shown him
  // members.
  expect(await kai.members(chat)).toEqual([])
})
