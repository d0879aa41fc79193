/*
 * Checks who may join, invite, leave, return and change a chat's settings. The cases with several
 * people connect `ChatClient`s to one relay and compare what each client's own database ends up
 * holding, so checks on a remote client poll with `until`. The later cases use a single `Writer`,
 * whose `relay.sent` list shows which envelopes left the device and which acts were refused before
 * sending. Steps within a case depend on each other: a departure has to be seen by the other side
 * before a return or a new join can prove anything.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilAllRead } from '@test/support/chat/group'
import { newBase64KeyPair } from '@test/support/identity'
import { invite, join } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { Writer } from '@test/support/chat/writer'
import { until } from '@test/support/until'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { JoinRightDeniedError, MissingDidProofError } from './seat/introduction'

/**
 * Taken from the parameter of `ChatClient.create`, so `found` accepts the same overrides as the
 * client helper.
 */
type Creation = Parameters<ChatClient['create']>[0]

/**
 * Creates a chat through the service and returns its id. Overrides are spread after the defaults,
 * so `{ chatName: 'Coffee' }` still gives an open group in basic mode, while `creatorAvatarId`
 * comes last and cannot be overridden.
 */
const found = ({ service, avatar }: Writer, creation: Creation = {}) =>
  service
    .createChatWithGenesis({
      chatName: 'Tea',
      chatType: 'group',
      encryptionMode: 'basic',
      inviteMode: 'open',
      ...creation,
      creatorAvatarId: avatar.id,
    })
    .then(({ chatId }) => chatId)

/**
 * Looks up stored timeline rows through the compound index on chat and type, so a test can count
 * the entries of one event kind.
 */
const lines = async ({ db }: Writer, chatId: string, type: string) =>
  db.messagesView.where('[chatId+type]').equals([chatId, type]).toArray()

it('lets members invite, leave and rejoin, but lets only the creator rename the chat', async () => {
  const relay = await testRelay()
  relay.set({ replayMs: 60_000 })
  const all = await Promise.all(['anna', 'boris', 'vera'].map((n) => ChatClient.named(n, relay)))
  // `Promise.all` over a mapped array loses the length, and the cast to a tuple restores it for
  // destructuring.
  const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(boris, chat)
  // Boris is an ordinary member here, so this covers an invitation that does not come from the
  // creator.
  await boris.service.announceInvitee(chat, { inviteeDid: vera.did, role: 'member' })
  await boris.admit(vera, chat)
  // Uses Anna's list as the reference and retries until the other two match it in content and
  // order. Vera is compared even after she has left, so her own database must show her departure
  // too.
  const agreeOn = (count: number) =>
    until(async () => {
      const members = await anna.members(chat)
      expect(members).toHaveLength(count)
      for (const each of [boris, vera]) expect(await each.members(chat)).toEqual(members)
    })
  await agreeOn(3)
  // Read from Anna's database although Boris did the inviting, which shows that the inviter's DID
  // and the role reach a third client.
  const seat = await anna.db.getJoinedIntroduction(chat, vera.did, vera.did)
  expect(seat).toMatchObject({ inviterDid: boris.did, roles: ['member'] })

  // The rename must fail on Boris's own device and leave the name there unchanged.
  await expect(boris.service.updateChatMetadata(chat, { name: 'Coffee' })).rejects.toThrow()
  expect(await boris.db.chats.get(chat)).toMatchObject({ name: 'Tea' })
  await anna.service.updateChatMetadata(chat, { name: 'Green tea' })
  for (const { db } of all)
    await until(async () => expect((await db.chats.get(chat))?.name).toBe('Green tea'))

  await vera.service.leaveChat(chat)
  // Read without polling: the state must already be 'leaving' when `leaveChat` resolves.
  expect((await vera.db.chats.get(chat))?.participation).toMatchObject({ state: 'leaving' })
  await agreeOn(2)
  // `force` sends an introduction even when the service would otherwise see no need for one.
  await vera.service.ensureIntroduced(vera.avatar, chat, { force: true })
  await agreeOn(3)
  // A missing participation or state counts as being a member, so this waits for the 'leaving'
  // state to go away.
  await until(async () =>
    expect((await vera.db.chats.get(chat))?.participation?.state ?? 'member').toBe('member'),
  )
})

it('shows a guest that the link of a creator who has left does not let him in, but a newer link does', async () => {
  const relay = await testRelay()
  relay.set({ replayMs: 0 })
  const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], open)
  const [anna, boris] = all
  // The link has to be made while Anna is still a member. The wait below then makes sure Boris has
  // seen her leave before Vera tries it.
  const dead = await invite(anna.service, anna.avatar, chat)
  await anna.service.leaveChat(chat)
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))

  const vera = await ChatClient.named('vera', relay)
  // Only the expected DIDs are sorted, so this relies on `members` listing people in DID order.
  // Both the remaining member and the guest must agree.
  const membersAre = (...members: ChatClient[]) =>
    until(async () => {
      const dids = members.map(({ did }) => did).sort()
      for (const client of [boris, vera])
        expect((await client.members(chat)).map(({ did }) => did)).toEqual(dids)
    })
  // The join call itself resolves. The refusal shows only in the member lists, where Vera is
  // absent on both sides.
  await join(vera.service, vera.avatar, dead)
  await membersAre(boris)
  // Joins the same chat again through a member who is still there, so the failed attempt must not
  // stand in the way.
  await join(vera.service, vera.avatar, await invite(boris.service, boris.avatar, chat))
  await membersAre(boris, vera)
})

it('lets the creator of a direct chat change its key and come back after the other has left', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], { chatType: 'direct' })
  const [anna, boris] = all
  await boris.service.leaveChat(chat)
  // Anna must know that she is alone before she changes the key, or the rotation would be tested
  // with Boris still seated.
  await until(async () => expect(await anna.members(chat)).toHaveLength(1))

  await anna.service.rotateChatKey(chat, 'by hand')
  // The key epoch is checked without polling, so the rotation has to be stored locally by the time
  // the call resolves.
  expect((await anna.db.chats.get(chat))?.keyEpochAt).toBeGreaterThan(0)
  await anna.service.leaveChat(chat)
  // The return must resolve to undefined, and Anna's seat must already be in her database, because
  // the next check does not wait. With Boris gone, she is the one member counted.
  expect(await anna.service.returnToChat(chat)).toBeUndefined()
  expect(await anna.members(chat)).toHaveLength(1)
})

it.each(['direct', 'group'] as const)(
  'lets the creator of a %s chat who has changed their hot key come back',
  async (chatType) => {
    const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], { chatType })
    const [anna, boris] = all
    // Counts from Boris's side, so both the departure and the return have to travel through the
    // relay.
    const membersAre = (count: number) =>
      until(async () => expect(await boris.members(chat)).toHaveLength(count))

    // Rotating before leaving means that Anna returns with a different hot key from the one she
    // had when the chat was created.
    await anna.rotateHotKey()
    await anna.service.leaveChat(chat)
    // Without this wait, the later check for two members could pass on the list from before Anna
    // left.
    await membersAre(1)
    expect(await anna.service.returnToChat(chat)).toBeUndefined()
    await membersAre(2)
    // A member count alone would not show that the new seat works, so Anna also writes and both
    // must read it.
    await anna.say(chat, 'Back')
    await untilAllRead(chat, [anna, boris], ['Back'])
  },
)

it('lets the person whom a direct chat was made for come back after its creator has left', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], { chatType: 'direct' })
  const [anna, boris] = all
  await anna.service.leaveChat(chat)
  // Boris leaves only after seeing Anna go, so he returns to a chat that has no members left.
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  await boris.service.leaveChat(chat)
  expect(await boris.service.returnToChat(chat)).toBeUndefined()
  expect(await boris.members(chat)).toHaveLength(1)
})

// The first value only completes the test title. The second decides whether Boris is announced as
// an invitee before Anna leaves.
it.each([
  ['come by a link', false],
  ['been invited', true],
])(
  'lets the creator of a direct chat come back before the other, who has %s, answers',
  async (_, isInvited) => {
    const relay = await testRelay()
    const all = await Promise.all(['anna', 'boris'].map((name) => ChatClient.named(name, relay)))
    const [anna, boris] = all as [ChatClient, ChatClient]
    // The chat names Boris as its target, but he has not joined yet, so Anna leaves and returns
    // while nobody else is there to answer.
    const chat = await anna.create({ chatType: 'direct', targetDid: boris.did })
    if (isInvited) await anna.service.announceInvitee(chat, { inviteeDid: boris.did })
    await anna.service.leaveChat(chat)
    expect(await anna.service.returnToChat(chat)).toBeUndefined()
    // Boris comes in only after the return. His list reaches two only if his client accepts Anna's
    // renewed seat.
    await anna.admit(boris, chat)
    await until(async () => expect(await boris.members(chat)).toHaveLength(2))
  },
)

it('changes a chat whose last change came from a device with a fast clock', async () => {
  const anna = await ChatClient.named('anna', await testRelay())
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  // Ten minutes ahead in milliseconds, so a change stamped with the present time would count as
  // older than the stored one.
  const ts = Date.now() + 600_000
  // Written straight to the database to stand for changes received from another device. Both the
  // name and the invite mode carry the future time.
  await anna.db.chats.update(chat, {
    name: 'Tea',
    nameClock: { ts, id: 'earlier' },
    inviteMode: 'open',
    inviteModeChangedAt: ts,
    inviteModeBound: true,
  })
  await anna.service.updateChatMetadata(chat, { name: 'Coffee' })
  await anna.service.setChatInviteMode(chat, 'closed')
  const changed = await anna.db.chats.get(chat)
  expect(changed).toMatchObject({ name: 'Coffee', inviteMode: 'closed' })
  // The new clock is one past the stored one instead of the present time. If the stored value is
  // 1,600,000 and our clock reads 1,000,000, the rename gets 1,600,001.
  expect(changed?.nameClock?.ts).toBe(ts + 1)
})

it('takes a role away that was given on a device with a fast clock', async () => {
  const channel = { chatType: 'channel', encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], channel)
  const [anna, boris] = all
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did, role: 'admin' })
  // Puts the time of the admin role a minute ahead, so the demotion below is made at an apparently
  // earlier moment.
  const rolesAt = new Date(Date.now() + 60_000)
  await anna.db.chatIntroductions.where({ avatarDid: boris.did }).modify({ rolesAt })
  // Announcing someone who already has a seat changes their role. If the two times were simply
  // compared, 'admin' would win and the demotion would be lost.
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did, role: 'member' })
  expect(await anna.service.permissions.getParticipantRoles(chat, boris.did)).toEqual(['member'])
})

it('delivers messages written in an empty direct chat once the peer joins', async () => {
  const relay = await testRelay()
  relay.set({ replayMs: 60_000 })
  const all = await Promise.all(['anna', 'boris'].map((name) => ChatClient.named(name, relay)))
  const [anna, boris] = all as [ChatClient, ChatClient]
  const { did: targetDid } = boris
  const chat = await anna.create({ chatType: 'direct', targetDid })
  await anna.service.announceInvitee(chat, { inviteeDid: targetDid })
  await anna.say(chat, 'one')
  // The id is kept so that this message can be deleted before Boris joins. He must then receive
  // only the other two, in the order written.
  const unsaid = await anna.say(chat, 'two')
  await anna.service.deleteMessage(unsaid)
  await anna.say(chat, 'three')
  await join(boris.service, boris.avatar, await invite(anna.service, anna.avatar, chat))
  await until(async () => {
    const texts = (await boris.messages(chat)).map(({ text }) => text)
    expect(texts).toEqual(['one', 'three'])
  })
  // After delivery, nothing may stay blocked or held on Anna's side.
  expect(anna.service.blockedChats.size).toBe(0)
  expect(anna.service.state.localOps.heldCount(chat)).toBe(0)
  const [message] = await boris.messages(chat)
  // Even the message written before Boris joined must reach him with the 'enhanced' level.
  expect(await boris.db.messagesView.get(message!.id)).toMatchObject({
    encryptionLevel: 'enhanced',
  })
})

it('shows only the creator’s posts to seatless readers of an open channel', async () => {
  const relay = await testRelay()
  relay.set({ replayMs: 60_000 })
  const all = await Promise.all(['anna', 'boris', 'eve'].map((n) => ChatClient.named(n, relay)))
  const [anna, boris, eve] = all as [ChatClient, ChatClient, ChatClient]
  const channel = await anna.create({ chatType: 'channel', encryptionMode: 'none' })
  const invitation = await invite(anna.service, anna.avatar, channel)
  for (const { service } of [boris, eve]) {
    // Turns the introduction into a no-op during the join, so both readers get the channel without
    // taking a seat. The real method is restored straight afterwards.
    const stayOut = vi.spyOn(service, 'ensureIntroduced').mockResolvedValue()
    await join(service, anna.avatar, invitation)
    stayOut.mockRestore()
  }
  await anna.say(channel, 'News')
  await until(async () => expect(await boris.messages(channel)).toHaveLength(1))
  // Eve seals and sends the envelope directly, bypassing `sendMessage`, so it is the receiving
  // clients that must reject it. The timestamp is in microseconds, hence the factor of 1000.
  const forged = buildMessageEnvelope(eve.did, 'Lies')
  const transport = await eve.service.sealOwnTransport(forged, channel, 'forged', Date.now() * 1000)
  eve.service.wsAdapter.sendTransportEnvelopeNoAck(transport)
  // Acts as a marker: by waiting for a post sent after the forged one, the test gives the forgery
  // time to arrive before checking that it is absent.
  await anna.say(channel, 'More')
  await until(async () => {
    const texts = (await boris.messages(channel)).map(({ text }) => text)
    expect(texts).toEqual(['News', 'More'])
  })
  expect(await anna.messages(channel)).toHaveLength(2)
})

it('does not join twice, and throws when the join is denied or the hot key is missing', async () => {
  const anna = await Writer.named('anna')
  const { service, avatar, relay, db } = anna
  const chat = await found(anna)
  // Drops the envelopes sent while the chat was created, so the counts below cover only the calls
  // made here.
  relay.sent.length = 0
  await service.ensureIntroduced(avatar, chat)
  await service.sendIntroductionMessage(avatar, chat)
  expect(relay.sent).toEqual([])
  // An update and a forced introduction do go out, one envelope each, but they add no timeline row
  // and leave the creator role in place.
  await service.sendIntroductionMessage({ ...avatar, name: 'Anna' }, chat, '', { isUpdate: true })
  await service.ensureIntroduced(avatar, chat, { force: true })
  expect(relay.sent).toHaveLength(2)
  expect(await lines(anna, chat, 'avatar_introduction')).toHaveLength(1)
  expect(await db.getActiveIntroductions(chat)).toMatchObject([{ roles: ['creator'] }])

  const work = await anna.addIdentity('work')
  const uninvited = service.sendIntroductionMessage(work, chat)
  // A second call returns silently while the first join is in flight.
  await service.sendIntroductionMessage(work, chat)
  // The refusal happens before anything is sent, so the count stays at two.
  await expect(uninvited).rejects.toThrow(JoinRightDeniedError)
  expect(relay.sent).toHaveLength(2)
  // With its hot key gone, the same identity fails with a different error, since it can no longer
  // prove its DID.
  await db.hotKeys.where({ avatarId: work.id }).delete()
  await expect(service.ensureIntroduced(work, chat)).rejects.toThrow(MissingDidProofError)
})

it('invites another local identity with a seat and a token, and enforces invite permissions', async () => {
  const anna = await Writer.named('anna')
  const { service, avatar, db } = anna
  const chat = await found(anna, { encryptionMode: 'enhanced' })
  const work = await anna.addIdentity('work')
  // An unknown identity gives a result with a reason and does not throw, unlike the permission
  // failures at the end of this test.
  expect(await service.inviteOwnAvatar(chat, 'nobody')).toEqual({
    ok: false,
    reason: 'invitee_without_did',
  })
  const invitation = await service.inviteOwnAvatar(chat, work.id)
  expect(invitation).toMatchObject({ ok: true, inviterDid: avatar.did })
  // The token is optional, since an invitation can also succeed without one, as the two bare `{
  // ok: true }` results below show.
  const { inviteToken = '' } = invitation as { inviteToken?: string }
  await service.ensureIntroduced(work, chat, { inviteToken })
  const seat = await db.getJoinedIntroduction(chat, work.id, work.did)
  expect(seat).toMatchObject({ avatarName: 'work', inviterDid: avatar.did })
  // Now that the identity has a seat, inviting it again succeeds without an inviter or a token.
  expect(await service.inviteOwnAvatar(chat, work.id)).toEqual({ ok: true })

  const open = await found(anna, { chatType: 'channel', encryptionMode: 'none' })
  // The unencrypted channel needs no token even though this identity has no seat there. Its invite
  // mode cannot be changed.
  expect(await service.inviteOwnAvatar(open, work.id)).toEqual({ ok: true })
  await expect(service.setChatInviteMode(open, 'closed')).rejects.toThrow('fixed for this chat')
  const basic = await found(anna)
  await service.setChatInviteMode(basic, 'closed')
  expect(await db.chats.get(basic)).toMatchObject({ inviteMode: 'closed' })
  // Removes the creator's identity and reloads the list held in memory. The current identity and
  // the chat's participant both become `work`, which has no seat in this chat.
  await db.avatars.delete(avatar.id)
  await service.identities.load()
  service.ports.identity.current = () => work
  await db.chats.update(basic, { participantAvatarId: work.id })
  await expect(service.announceInvitee(basic, { inviteeDid: 'did:x' })).rejects.toThrow(
    'Cannot invite: Participant not found in chat',
  )
  await expect(service.setChatInviteMode(basic, 'open')).rejects.toThrow('not_creator')
})

it('announces a new hot key in every chat and reports the chats where that failed', async () => {
  const anna = await Writer.named('anna')
  const { service, avatar, db } = anna
  const [told, closed] = [await found(anna), await found(anna, { chatName: 'Coffee' })]
  const { publicKey } = await newBase64KeyPair()
  // The cold key vouches for the new hot key, and the announcement carries this proof.
  const proof = await service.keys.coldKeys.proveOwnership(avatar.id, avatar.did, publicKey)
  // Removes both the stored key and the cached copy. With the cached one left, the envelope for
  // this chat could still be built.
  await db.chatKeys.where({ chatId: closed }).delete()
  service.keys.chatKeys.invalidateChat(closed)
  const report = await service.publishHotKeyRotation({
    previousHotPublicKey: (await service.keys.hotKeys.publicKey(avatar.id))!,
    newHotPublicKey: publicKey,
    coldPublicKey: proof.coldPublicKey,
    coldKeyProof: proof.signature,
  })
  // A failure in one chat is reported with its reason and does not keep the other chat from being
  // told.
  expect(report).toEqual({
    published: [told],
    refused: [{ chatId: closed, reason: expect.stringContaining('Failed to build') }],
  })
  const [seat] = await db.getActiveIntroductions(told)
  expect(seat).toMatchObject({ hotPublicKey: publicKey })
})

it('detects the encryption mode of our earlier messages', async () => {
  const [anna, boris] = [await Writer.named('anna'), await Writer.named('boris')]
  const { service, avatar, db } = anna
  const key = (await service.keys.hotKeys.publicKey(avatar.id))!
  // Defaults to Anna's own DID, so the same lookup can be repeated for someone who wrote nothing
  // in the chat.
  const observed = (chat: string, did = avatar.did) => service.observedEncryption(chat, did, [key])
  // Each mode gets its own chat. The result is undefined before the first message, then the mode,
  // and still undefined for Boris, because only the given author's messages count.
  for (const mode of ['none', 'basic', 'enhanced'] as const) {
    const chat = await anna.chat(mode)
    expect(await observed(chat)).toBeUndefined()
    await service.sendMessage('one', chat)
    expect(await observed(chat)).toBe(mode)
    expect(await observed(chat, boris.avatar.did)).toBeUndefined()
  }
  // This is the unencrypted chat from the loop, which already holds one message.
  const chat = 'dev:tea:none'
  await db.chats.update(chat, { encryptionMode: 'basic' })
  // Without clearing the cached mode, the second message could still go out unencrypted. One
  // 'none' and one 'basic' message together give 'mixed'.
  service.chatEncryptionMode.clear()
  await service.sendMessage('two', chat)
  expect(await observed(chat)).toBe('mixed')
})
