/*
 * Tests the chat and invite commands through the contract, with chat clients of several people who
 * meet on a test relay. Typically one person creates a chat and a link, another describes the link
 * or joins with it, and the test compares the answers with what both databases hold. What travels
 * over the relay arrives later, so those checks are repeated with `until`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf } from '@test/support/chat/group'
import { makeIdentity } from '@test/support/identity'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { LocalClient } from '../local-client'
import { chatCommands } from './chats'

beforeEach(() => {
  // Vitest runs the function returned from beforeEach as cleanup, so the stubbed location lasts
  // for one test.
  vi.stubGlobal('location', new URL('https://kiv.example'))
  return () => void vi.unstubAllGlobals()
})

/**
 * Wraps the commands in a LocalClient, so failures arrive as answers with a code and not as
 * exceptions.
 */
const contractOf = ({ service }: ChatClient) => new LocalClient({ commands: chatCommands(service) })

it('joins by invite link, with and without a password, on a relay the guest does not know yet', async () => {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const boris = await ChatClient.named('boris')
  const [annas, borises] = [contractOf(anna), contractOf(boris)]
  const created = await annas.command('chat.create', {
    name: 'Чай 100%',
    poolSlug: 'dev',
    creatorAvatarId: anna.avatar.id,
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  // If creation failed, the empty id makes the later expectations fail.
  const chat = created.ok ? created.value.chatId : ''

  for (const password of ['', 'tea']) {
    // For '' this stays an empty string, and spreading it adds no field. For 'tea' it adds the
    // password to each request.
    const sealing = password && { password }
    const invited = await annas.command('invite.create', { chat, confirmed: true, ...sealing })
    const link = invited.ok ? invited.value.url : ''
    if (password) {
      // Without the password, the link can still be described, but it reports that it carries no
      // keys.
      const sealed = { personal: false, needsPassword: true, carriesKeys: false }
      expect(await borises.command('invite.describe', { link })).toMatchObject({ value: sealed })
      expect(await borises.command('invite.describe', { link, password: 'x' })).toMatchObject({
        code: 'internal',
        message: 'Invalid password',
      })
    }
    // The name has Cyrillic letters, a space and a percent sign, which must all come through
    // unchanged.
    const described = { chatName: 'Чай 100%', inviterDid: anna.did, carriesKeys: true }
    expect(await borises.command('invite.describe', { link, ...sealing })).toMatchObject({
      value: described,
    })
    const joining = { link, avatarId: boris.avatar.id, ...sealing }
    expect(await borises.command('chat.join', joining)).toMatchObject({ value: { chatId: chat } })
  }

  const { id, name, did } = boris.avatar
  await boris.service.opening.openChat(chat, id, name, did)
  await boris.service.ensureIntroduced(boris.avatar, chat)
  await until(async () => {
    // Boris has joined twice, once per link, yet he must count as one member beside Anna.
    expect(await anna.members(chat)).toHaveLength(2)
    expect(await boris.members(chat)).toEqual(await anna.members(chat))
  })
})

it('opens a personal invite for the identity that joins, even if another one is current', async () => {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const boris = await ChatClient.named('boris', relay)
  const second = await makeIdentity(boris.db, 'work', boris.service.keys.keyStore)
  const { publicKey: coldPublicKey } = (await boris.db.coldKeys.get(second.coldKeyId))!
  // Anna knows the invited identity from this contact row alone. It has a cold public key and an
  // empty `publicKeys`, so the personal invite must manage with the cold key.
  await anna.db.contacts.add({
    id: 'boris',
    localUserId: anna.avatar.id,
    avatarDid: second.did,
    lastKnownName: 'Boris',
    coldPublicKey,
    publicKeys: [],
    group: 'other',
    commonChats: [],
    addedAt: new Date(),
  })
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  await anna.say(chat, 'Before')
  const [annas, borises] = [contractOf(anna), contractOf(boris)]

  const personal = { chat, personalFor: second.did, personalName: 'Boris', confirmed: true }
  const invited = await annas.command('invite.create', personal)
  const link = invited.ok ? invited.value.url : ''
  // The seat outlives the key that signed the link.
  await anna.rotateHotKey()

  // No identity is named here, so the link is judged for Boris's current one, which is not the
  // invited one. Naming the second did below opens the same link.
  expect(await borises.command('invite.describe', { link })).toMatchObject({
    code: 'invite-foreign',
  })
  const asAvatarDid = second.did
  expect(await borises.command('invite.describe', { link, asAvatarDid })).toMatchObject({
    value: { personal: true, carriesKeys: true, chatId: chat },
  })
  // Joining goes by the given avatar: the first identity is refused, and the invited one gets in.
  expect(await borises.command('chat.join', { link, avatarId: boris.avatar.id })).toMatchObject({
    code: 'invite-foreign',
  })
  expect(await borises.command('chat.join', { link, avatarId: second.id })).toMatchObject({
    value: { chatId: chat },
  })
  await boris.service.opening.openChat(chat, second.id, second.name, second.did)
  await boris.service.ensureIntroduced(second, chat)
  await until(async () => {
    const seat = await anna.db.getJoinedIntroduction(chat, second.id, second.did)
    expect(seat).toMatchObject({ coldPublicKey: expect.any(String) })
    // This message was written before the invite existed, so the newcomer must also be able to
    // read earlier history.
    expect(await boris.messages(chat)).toMatchObject([{ text: 'Before' }])
  })
})

it('names somebody whom the user knows as the inviter only if she has signed the link', async () => {
  const { chat: common, all } = await groupOf(await testRelay(), ['anna', 'boris', 'mallory'])
  const [anna, boris, mallory] = all
  const linkOf = async (author: ChatClient) => {
    const chat = await author.create({ encryptionMode: 'basic', inviteMode: 'open' })
    const invited = await contractOf(author).command('invite.create', { chat, confirmed: true })
    return { chat, link: new URL(invited.ok ? invited.value.url : '') }
  }
  // Returns the refusal code on failure, so that undefined can only mean a described link without
  // a named inviter.
  const inviterIn = async ({ href: link }: URL) => {
    const described = await contractOf(boris).command('invite.describe', { link })
    return described.ok ? described.value.inviterDid : described.code
  }
  const { link } = await linkOf(anna)
  const { membershipCache } = boris.service.state
  // Empties the cached members of the common chat, so describing the link has to find Anna without
  // them. The name check below shows that the cache is filled again.
  membershipCache.delete(common)
  expect(await inviterIn(link)).toBe(anna.did)
  expect(membershipCache.resolveName(common, anna.did)).toBe('anna')
  await anna.rotateHotKey()
  const seatOfAnna = () => boris.db.getIntroductionByDid(common, anna.did)
  const newKey = await anna.service.keys.hotKeys.publicKey(anna.avatar.id)
  // Waits until Boris has Anna's new key. The link was signed with the old one, and it must still
  // name her afterwards.
  await until(async () => expect(await seatOfAnna()).toMatchObject({ hotPublicKey: newKey }))
  expect(await inviterIn(link)).toBe(anna.did)

  const { chat, link: forged } = await linkOf(mallory)
  // The link now names Anna, but its token still comes from Mallory's own invite.
  forged.searchParams.set('by', anna.did)
  expect(await inviterIn(forged)).toBeUndefined()
  const { hotKeys } = mallory.service.keys
  // Here the token itself names Anna too, but it is signed with Mallory's key. Matching names are
  // not enough, so the inviter stays undefined.
  const token = await hotKeys.signInviteToken(mallory.avatar.id, chat, anna.did)
  forged.searchParams.set('it', token)
  expect(await inviterIn(forged)).toBeUndefined()
})

it('refuses a personal invite without a known key instead of creating an open link', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  // The first did has no contact row. The empty string must count as a personal invite without a
  // recipient, not as a request for an open link.
  for (const personalFor of ['did:kiv:boris', '']) {
    const params = { chat, personalFor, confirmed: true }
    const refused = { ok: false, code: 'unknown-recipient' }
    expect(await contractOf(anna).command('invite.create', params)).toMatchObject(refused)
  }
  // The refusal must leave nothing behind: no invite row, and no member besides Anna.
  expect(await anna.db.invites.count()).toBe(0)
  expect(await anna.members(chat)).toHaveLength(1)
})
