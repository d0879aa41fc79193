/*
 * Runs several chat clients against one test relay and checks who gets into a chat, and who gets
 * its keys, through invite links. One client issues a link, another parses it and joins, and in
 * between members are removed, chats are closed or connections are cut. The outcome is read from
 * each client's own member list, messages or stored rows, because the clients learn of events
 * separately. Each test stubs the page's location before it issues a link. Where fixed pauses give
 * events time to travel, most tests switch to virtual time first.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilAllRead, untilJoined } from '@test/support/chat/group'
import { chatWithHostile, HostileMember, inject } from '@test/support/chat/hostile'
import { testRelay } from '@test/support/relay/relay-client'
import { useVirtualTime } from '@test/support/virtual-time'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { anySeatOf } from '@/chat/membership/any-seat-of'
import { resolveColdPublicKey } from '@/keys/identity/resolve-cold-public-key'
import { buildJoinEnvelope } from '@/protocol/events/builders'
import { InviteService } from './invite-service'
import { readLink, serializeInviteKey } from './link'

/**
 * Takes the recipient's whole path in the order it needs: the link is parsed, joining stores its
 * keys and the chat's row, and then the client subscribes and introduces its avatar. A recipient
 * who is cut off from the relay can run it too, and the others then learn of the join later.
 */
async function joinByLink({ service, avatar }: ChatClient, chat: string, url: string) {
  const invites = new InviteService(service)
  await invites.joinChatWithInvite(await invites.parseInviteLink(url), avatar)
  service.subscribeAndSyncChats([chat])
  await service.ensureIntroduced(avatar, chat)
}

/** Anna knows Boris's keys from another chat. */
async function acquaintances({ haveMailboxes = false } = {}) {
  const relay = await testRelay()
  const open = async (name: string) => {
    const client = await ChatClient.named(name, relay)
    return haveMailboxes ? client.openMailbox(relay) : client
  }
  const [anna, boris] = [await open('anna'), await open('boris')]
  await anna.admit(boris, await anna.create())
  // Anna learns the key from a chat made just for this. A personal link is made out to a DID, so
  // the tests wait for the key before they issue one.
  await until(() => resolveColdPublicKey(anna.db, boris.did))
  return { relay, anna, boris }
}

it('a personal link admits its recipient, and nobody else who sees it', async () => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  const { relay, chat, anna, boris } = await chatWithHostile()
  const named = (name: string) => ChatClient.named(name, relay)
  const [clara, eve] = await Promise.all([named('clara'), named('eve')])
  // Anna knows Clara's keys from another chat.
  await anna.admit(clara, await anna.create())
  await until(() => resolveColdPublicKey(anna.db, clara.did))
  const { url } = await new InviteService(anna.service).issuePersonalInvite(chat, clara.did)

  // The link shows Eve the metadata key, which is all that a join event needs.
  const link = readLink(url)
  if (!('invite' in link)) throw new Error('The link carries no invite')
  // Takes out what Eve has to do without. The token is set aside as well, because she presents it
  // by hand in the join event below, while `seen` goes through the normal joining code.
  const { personalFor: _, chatKey: __, inviteToken, ...seen } = link.invite
  await new InviteService(eve.service).joinChatWithInvite(seen, eve.avatar)
  const { coldKeys, hotKeys } = eve.service.keys
  const hotKey = (await hotKeys.publicKey(eve.avatar.id))!
  const didProof = await coldKeys.proveOwnership(eve.avatar.id, eve.did, hotKey)
  const claims = { didProof, inviteToken: inviteToken! }
  // The event carries a genuine token and a valid proof for Eve's own DID and hot key. What is
  // wrong with it is that the link was made for Clara.
  const join = buildJoinEnvelope(eve.did, hotKey, undefined, claims)
  await inject(anna, await new HostileMember(eve, chat).seal(join))
  expect((await anna.members(chat)).map(({ did }) => did)).not.toContain(eve.did)

  // Clara comes by the same link after Eve's attempt, so the refusal concerned Eve and did not use
  // up the link. Boris did not issue it, and his list shows that other members accept her too.
  await joinByLink(clara, chat, url)
  await until(async () =>
    expect((await boris.members(chat)).map(({ name }) => name)).toContain('clara'),
  )
})

it('the link to a direct chat, which is named after its recipient, shows them the inviter', async () => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  useVirtualTime()
  const { anna, boris } = await acquaintances()
  const chat = await anna.create({
    chatType: 'direct',
    chatName: 'Boris from work',
    targetDid: boris.did,
  })
  // The stored name is Anna's name for Boris, which would show him himself. Parsing on his side
  // has to give 'anna' instead.
  const { url } = await new InviteService(anna.service).issuePersonalInvite(chat, boris.did)
  const { chatName } = await new InviteService(boris.service).parseInviteLink(url)
  expect(chatName).toBe('anna')
})

it('a co-author keeps the right to post when somebody makes a personal link for them again', async () => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  const channel = { chatType: 'channel', encryptionMode: 'basic', inviteMode: 'closed' } as const
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], channel)
  const [anna, boris] = all
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did, role: 'admin' })
  await new InviteService(anna.service).issuePersonalInvite(chat, boris.did)
  // The role was announced before the link was made. `toEqual` demands exactly this list, so a
  // guest role that replaced 'admin' or was added to it would fail.
  expect(await anna.service.permissions.getParticipantRoles(chat, boris.did)).toEqual(['admin'])
})

it.each([
  ['the one who did so', 'basic'],
  ['another one', 'enhanced'],
] as const)(
  'a guest who joined while all were away gets the key of a later removal from %s',
  async (_, encryptionMode) => {
    vi.stubGlobal('location', new URL('https://kiv.example'))
    useVirtualTime()
    const relay = await testRelay()
    const open = (name: string) => ChatClient.named(name, relay)
    const [anna, boris, vera] = [await open('anna'), await open('boris'), await open('vera')]
    const clara = await open('clara')
    const chat = await anna.create({ encryptionMode, inviteMode: 'closed' })
    for (const guest of [boris, vera]) await anna.admit(guest, chat)
    await untilJoined(chat, [anna, boris, vera])
    await anna.admit(clara, await anna.create())
    await until(() => resolveColdPublicKey(anna.db, clara.did))
    const { url } = await new InviteService(anna.service).issuePersonalInvite(chat, clara.did)
    // The invitation has to reach Boris and Vera before they are cut off, or they could not know
    // that Clara was invited when they later see her join.
    await sleep(5000)

    // An endless cut keeps a client away until `comeBack`, whose cut without a duration ends it.
    const goAway = ({ avatar }: ChatClient) => relay.client(avatar.name).cut({ outMs: Infinity })
    const comeBack = ({ avatar }: ChatClient) => relay.client(avatar.name).cut()
    for (const member of [anna, boris, vera]) goAway(member)
    await joinByLink(clara, chat, url)
    // Clara leaves before anybody returns, so she is never online together with a member until
    // after the removal. They learn of her join from what the relay kept.
    goAway(clara)

    for (const member of [anna, boris]) comeBack(member)
    await sleep(5000)
    await anna.service.removeParticipant(chat, vera.did)
    await sleep(5000)
    // Leaves a single member online who can give Clara the key. With 'basic' this is Anna, who
    // removed Vera, and with 'enhanced' it is Boris, who only received the new key himself.
    const [host, other] = encryptionMode === 'basic' ? [anna, boris] : [boris, anna]
    goAway(other)
    comeBack(clara)
    await untilJoined(chat, [host, clara])
    await host.say(chat, 'Tea?')
    // Being listed as a member is not enough: Clara can read this text only with the key that came
    // after the removal.
    await untilAllRead(chat, [host, clara], ['Tea?'])
  },
)

it.each(['basic', 'enhanced'] as const)(
  'whoever was removed and invited again while away gets the new key from the link (%s)',
  async (encryptionMode) => {
    vi.stubGlobal('location', new URL('https://kiv.example'))
    useVirtualTime()
    const relay = await testRelay()
    const creation = { encryptionMode, inviteMode: 'closed' } as const
    const { chat, all } = await groupOf(relay, ['anna', 'boris'], creation)
    const [anna, boris] = all
    // Anna knows Boris's keys from another chat.
    await anna.admit(boris, await anna.create())
    await sleep(5000)

    // Boris misses his removal and the new invitation. His client still takes him for a member
    // when he opens the link.
    relay.client('boris').cut({ outMs: Infinity })
    await anna.service.removeParticipant(chat, boris.did)
    await sleep(5000)
    const { url } = await new InviteService(anna.service).issuePersonalInvite(chat, boris.did)
    await anna.say(chat, 'Tea?')
    const invites = new InviteService(boris.service)
    // Joins without the other steps of `joinByLink`, since Boris is still cut off. The message
    // sent before he returns must become readable with the key that the link brought.
    await invites.joinChatWithInvite(await invites.parseInviteLink(url), boris.avatar)
    relay.client('boris').cut()
    await untilAllRead(chat, [anna, boris], ['Tea?'])
    await boris.say(chat, 'Yes!')
    await untilAllRead(chat, [anna, boris], ['Tea?', 'Yes!'])
    await untilJoined(chat, all)
  },
)

it.each([
  ['a closed chat', 'enhanced', false],
  ['a chat that was closed after that', 'basic', false],
  ['a chat that was closed after that, all while away,', 'basic', true],
] as const)(
  'whoever was removed from %s and opens the old link before a new one joins once in every timeline',
  async (_, encryptionMode, isAway) => {
    vi.stubGlobal('location', new URL('https://kiv.example'))
    useVirtualTime()
    const { relay, anna, boris } = await acquaintances()
    const wasOpen = encryptionMode === 'basic'
    // The mode decides which kind of link is the old one. A 'basic' chat starts open and gives a
    // general link, and is closed only after the removal. An 'enhanced' chat is closed from the
    // start, so its old link is a personal one.
    const chat = await anna.create({ encryptionMode, inviteMode: wasOpen ? 'open' : 'closed' })
    const invites = new InviteService(anna.service)
    const issue = () => invites.issuePersonalInvite(chat, boris.did)
    const open = async ({ url }: { url: string }) => {
      await joinByLink(boris, chat, url)
      await sleep(5000)
    }
    const old = await (wasOpen ? invites.generateInviteLink(chat) : issue())
    await open(old)
    await untilJoined(chat, [anna, boris])
    if (isAway) relay.client('boris').cut({ outMs: Infinity })
    await anna.service.removeParticipant(chat, boris.did)
    await sleep(5000)
    if (wasOpen) await anna.service.setChatInviteMode(chat, 'closed')
    if (isAway) relay.client('boris').cut()
    // Waits until Boris's own client knows of the removal and lists Anna alone. Otherwise the
    // counts after the old link could come from a list that was merely out of date.
    await until(async () => expect(await boris.members(chat)).toHaveLength(1))

    await open(old)
    expect(await anna.members(chat)).toHaveLength(1)
    expect(await boris.members(chat)).toHaveLength(1)
    await open(await issue())
    // Each line joins type and id, and the order is kept. A join that is stored twice, missing or
    // placed differently in one of the timelines makes the comparison fail.
    const linesOf = async ({ db }: ChatClient) =>
      (await db.getChatMessages(chat)).map(({ id, type }) => `${type} ${id}`)
    expect(await boris.members(chat)).toHaveLength(2)
    expect(await linesOf(boris)).toEqual(await linesOf(anna))
  },
)

it.each([
  ['an old personal link', 'enhanced'],
  ['an old open link to a closed chat', 'basic'],
] as const)(
  'whoever was removed and joins by %s is in the chat as soon as a member invites them again',
  async (_, encryptionMode) => {
    vi.stubGlobal('location', new URL('https://kiv.example'))
    useVirtualTime()
    const { anna, boris } = await acquaintances({ haveMailboxes: true })
    const wasOpen = encryptionMode === 'basic'
    const chat = await anna.create({ encryptionMode, inviteMode: wasOpen ? 'open' : 'closed' })
    const issuing = new InviteService(anna.service)
    const issue = () => issuing.issuePersonalInvite(chat, boris.did)
    const { url } = await (wasOpen ? issuing.generateInviteLink(chat) : issue())
    const enter = () => joinByLink(boris, chat, url)
    await enter()
    await untilJoined(chat, [anna, boris])
    await anna.service.removeParticipant(chat, boris.did)
    if (wasOpen) await anna.service.setChatInviteMode(chat, 'closed')

    // He asks for the new key when he is removed and when he joins, and would not ask again for some seconds.
    await sleep(12_000)
    // The old link leaves Boris waiting. Over half a minute after the removal, Anna still counts
    // one member.
    await enter()
    await sleep(22_000)
    expect(await anna.members(chat)).toHaveLength(1)
    // The new link is thrown away and Boris never opens it. Issuing it is what invites him again,
    // and his waiting client must get in from that alone, within the three seconds below.
    await issue()
    await anna.say(chat, 'Tea?')
    await sleep(3000)
    expect(await boris.members(chat)).toHaveLength(2)
    expect(await boris.messages(chat)).toMatchObject([{ text: 'Tea?' }])
  },
)

it.each([
  ['the old link', ['old'], false],
  ['a link made since', ['old', 'new'], false],
  ['a link made since, before learning of it,', ['new'], true],
])(
  'whoever was removed and returns by %s while all are away is let in later, and joins once in every timeline',
  async (_, links, isUnaware) => {
    vi.stubGlobal('location', new URL('https://kiv.example'))
    useVirtualTime()
    const relay = await testRelay()
    const open = async (name: string) => (await ChatClient.named(name, relay)).openMailbox(relay)
    const [anna, boris] = [await open('anna'), await open('boris')]
    const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
    const issuing = new InviteService(anna.service)
    const enter = async ({ url }: { url: string }) => {
      await joinByLink(boris, chat, url)
      await sleep(5000)
    }
    const old = await issuing.generateInviteLink(chat)
    await enter(old)
    await untilJoined(chat, [anna, boris])
    // A link that a member opens must not bring him back after a later removal.
    await enter(old)
    if (isUnaware) relay.client('boris').cut({ outMs: Infinity })
    await anna.service.removeParticipant(chat, boris.did)
    await sleep(5000)
    expect(await anna.members(chat)).toHaveLength(1)

    // Anna goes away before Boris comes back, so nobody can answer him while he opens the links.
    relay.client('anna').cut({ outMs: Infinity })
    if (isUnaware) relay.client('boris').cut()
    // A new link is made here, after the removal, although Anna is cut off: issuing needs only
    // what her client holds.
    for (const link of links)
      await enter(link === 'old' ? old : await issuing.generateInviteLink(chat))
    // The restart drops what Boris's client held in memory, so the wish to return has to survive
    // in its storage. From here on `back` stands for him.
    const back = await boris.restart()
    relay.client('anna').cut()
    await sleep(20_000)
    await anna.say(chat, 'Tea?')
    await back.say(chat, 'Yes!')
    await untilAllRead(chat, [anna, back], ['Tea?', 'Yes!'])
    for (const { db } of [anna, back]) {
      const lines = await db.getChatMessages(chat)
      const joins = lines.filter(({ technicalData }) => technicalData?.avatarDid === boris.did)
      // One introduction is from the first join and one from the return. Opening a link twice
      // before the removal, or two links after it, must not add a third.
      expect(joins.map(({ type }) => type)).toEqual(['avatar_introduction', 'avatar_introduction'])
    }
  },
)

it.each([
  ['learns of it while he opens the link', false],
  ['was invited by a member whose clock is slow', true],
])('whoever was removed, and %s, returns by the new link', async (_, isSlow) => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  useVirtualTime()
  const relay = await testRelay()
  const creation = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(relay, ['anna', 'vera'], creation)
  const [anna, vera] = all
  const boris = await ChatClient.named('boris', relay)
  // The members refuse the link that Boris came by, because Vera has left.
  await vera.admit(boris, chat)
  await untilJoined(chat, [anna, vera, boris])
  await vera.service.leaveChat(chat)
  await sleep(5000)

  // A token from before the removal stands for one that a slow clock has dated.
  const early = await anna.service.keys.hotKeys.signInviteToken(anna.avatar.id, chat, anna.did)
  relay.client('boris').cut({ outMs: Infinity })
  await sleep(5000)
  await anna.service.removeParticipant(chat, boris.did)
  const removedAt = Date.now()
  await sleep(5000)
  const invites = new InviteService(boris.service)
  const { url } = await new InviteService(anna.service).generateInviteLink(chat)
  const link = await invites.parseInviteLink(url)
  const learn = async () => {
    relay.client('boris').cut()
    await sleep(5000)
  }
  if (!isSlow) {
    const { permissions } = boris.service
    // The original is bound because it is called without its object below. The replacement serves
    // one call: it looks up the seat first, lets Boris learn of his removal, and then returns the
    // answer that has meanwhile become outdated.
    const find = permissions.getActiveIntroduction.bind(permissions)
    vi.spyOn(permissions, 'getActiveIntroduction').mockImplementationOnce(async (...seat) => {
      const found = await find(...seat)
      await learn()
      return found
    })
  }
  // In the slow case only the token is exchanged. The rest of the link is as Anna made it after
  // the removal.
  await invites.joinChatWithInvite(isSlow ? { ...link, inviteToken: early } : link, boris.avatar)
  await boris.service.ensureIntroduced(boris.avatar, chat)
  if (isSlow) await learn()
  await sleep(5000)
  expect(await anna.members(chat)).toHaveLength(2)
  // While he waits to be let in, the screens tell by this time that the link still counts.
  expect((await boris.db.chats.get(chat))?.linkMadeAt).toBeGreaterThan(removedAt)
})

it('whoever opens an old link after the chat was closed gets nothing from a removed member', async () => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  useVirtualTime()
  const relay = await testRelay()
  const creation = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], creation)
  const [anna, boris] = all
  const { url } = await new InviteService(anna.service).generateInviteLink(chat)
  await anna.say(chat, 'Tea?')
  await untilAllRead(chat, all, ['Tea?'])
  // Boris keeps the old key and his copy of the message, so his client could answer Clara. He is
  // removed before the chat is closed.
  await anna.service.removeParticipant(chat, boris.did)
  await sleep(5000)
  await anna.service.setChatInviteMode(chat, 'closed')
  await sleep(5000)

  const clara = await ChatClient.named('clara', relay)
  await joinByLink(clara, chat, url)
  await sleep(30_000)
  // Clara's half minute covers a late answer. Both lists must stay empty, as even the member list
  // would be something she was given.
  expect(await clara.messages(chat)).toEqual([])
  expect(await clara.members(chat)).toEqual([])
})

it("whoever puts newer keys beside a member's signature does not get what the recipient writes", async () => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  const relay = await testRelay()
  const [anna, boris] = [
    await ChatClient.named('anna', relay),
    await ChatClient.named('boris', relay),
  ]
  const chat = await anna.create()
  await anna.admit(boris, chat)
  await untilJoined(chat, [anna, boris])
  const { url } = await new InviteService(anna.service).issuePersonalInvite(chat, boris.did)
  const invites = new InviteService(boris.service)
  const invite = await invites.parseInviteLink(url)
  const { chatKeys } = boris.service.keys
  const pair = await chatKeys.getSendingPair(chat)

  const made = JSON.parse(String(serializeInviteKey(invite.chatKey)))
  // The version lies a minute ahead, so it would win wherever the newest key is chosen. The rest
  // of the invite, with its token, stays genuine.
  const newer = { ...made, version: Date.now() + 60_000, key: { ...made.key, k: 'A'.repeat(43) } }
  const forged = { ...invite, chatKey: newer, metaKey: { ...newer, keyType: 'meta' } }
  await invites.joinChatWithInvite(forged, boris.avatar)
  // Boris goes on sending with the pair he had before he opened the forged link.
  expect(await chatKeys.getSendingPair(chat)).toEqual(pair)
})

it.each(['basic', 'enhanced'] as const)(
  'whoever was removed before opening a personal link learns of it (%s)',
  async (encryptionMode) => {
    vi.stubGlobal('location', new URL('https://kiv.example'))
    useVirtualTime()
    const { anna, boris } = await acquaintances()
    const chat = await anna.create({ encryptionMode, inviteMode: 'closed' })
    const { url } = await new InviteService(anna.service).issuePersonalInvite(chat, boris.did)
    // Three days pass in virtual time between the making of the link and the removal.
    await sleep(3 * 86_400_000)
    await anna.service.removeParticipant(chat, boris.did)
    await sleep(5000)

    await joinByLink(boris, chat, url)
    await sleep(60_000)
    // The client must not go on waiting for missing parts of the chat. It has to learn that the
    // seat was ended by a removal.
    expect(await boris.db.chats.get(chat)).not.toHaveProperty('assemblyMissing')
    expect(await anySeatOf(boris, chat, boris.did)).toMatchObject({ leftReason: 'removed' })
    expect(await anna.members(chat)).toHaveLength(1)
  },
)
