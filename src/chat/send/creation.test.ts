/*
 * Checks chat creation through a test writer whose database and relay can be inspected. The cases
 * cover the modes a chat ends up with, the events it stores and sends, and refusals that must
 * leave no chat row and send nothing. The last case flips the relay's connection state to get a
 * placeholder row.
 */
import { expect, test } from 'vitest'
import { Writer } from '@test/support/chat/writer'
import { isOpenPayload } from '@/protocol/events/envelope'

// Columns are the chat type, the requested encryption, and the encryption and invite modes
// expected in the stored chat. Every row asks for an open invite mode, yet the direct chat must
// end up enhanced and closed.
test.each([
  ['direct', 'basic', 'enhanced', 'closed'],
  ['group', 'basic', 'basic', 'open'],
  ['channel', 'none', 'none', 'open'],
] as const)(
  'creates a %s with requested encryption "%s" and seats its creator',
  async (form, asked, em, im) => {
    const mailbox = { ensureMailboxPool: async () => null, mailboxKey: async () => 'mailbox' }
    const anna = await Writer.named('anna', { ports: { mailbox } })
    const { service, db, relay, avatar } = anna
    const creation = {
      chatName: ' Team_Room!! ',
      chatType: form,
      encryptionMode: asked,
      inviteMode: 'open',
      creatorAvatarId: avatar.id,
      poolSlug: 'dev',
      features: { readReceipts: false, reactions: true },
      ...(form === 'direct' && { targetDid: 'did:kiv:avatar-boris' }),
    } as const
    const { chatId, chat, genesis } = await service.createChatWithGenesis(creation)

    expect(chatId).toMatch(/^dev:team-room:\w{12}$/)
    // The genesis carries just the switched-off feature, while the stored promises spell out both
    // flags.
    expect(genesis.ft).toEqual({ readReceipts: false })
    const promises = { readReceipts: false, reactions: true }
    expect(chat).toMatchObject({ type: form, encryptionMode: em, inviteMode: im, promises })
    expect(chat.targetDid).toBe(form === 'direct' ? 'did:kiv:avatar-boris' : undefined)
    // The relay gets the genesis and the join, and both are readable without keys only in the
    // unencrypted channel.
    expect(relay.sent.map(({ e }) => isOpenPayload(e))).toEqual([em === 'none', em === 'none'])
    const log = await db.rawEvents.bulkGet(relay.sent.map(({ id }) => id))
    expect(log.map((row) => [row?.envelopeType, row?.materialized])).toEqual([
      ['G', true],
      ['J', true],
    ])
    const [seat] = await db.getActiveIntroductions(chatId)
    expect(seat).toMatchObject({
      avatarDid: avatar.did,
      avatarName: 'anna',
      roles: ['creator'],
      mailboxPublicKey: 'mailbox',
    })
    expect(await db.getMessageCount(chatId)).toBe(2)
  },
)

test('stores and sends nothing if the invite mode or the creator’s keys are missing', async () => {
  const anna = await Writer.named('anna')
  const { service, db, relay, avatar } = anna
  const group = { chatName: 'Tea', chatType: 'group', creatorAvatarId: avatar.id } as const
  const found = (encryptionMode: 'basic' | 'enhanced') =>
    service.createChatWithGenesis({ ...group, encryptionMode })
  await expect(found('basic')).rejects.toThrow('inviteMode is required')
  // Cold keys go first: with the hot key still present, creation gets past loadCreator and fails
  // later, on the join's ownership proof.
  await db.coldKeys.clear()
  await expect(found('enhanced')).rejects.toThrow()
  await db.hotKeys.clear()
  await expect(found('enhanced')).rejects.toThrow('Hot key not found')
  expect(await db.chats.count()).toBe(0)
  expect(relay.sent).toEqual([])
})

test('creates a placeholder for an unknown chat only while offline', async () => {
  const { service, relay, db } = await Writer.named('anna')
  await expect(service.ensureChatExists('dev:new:1')).rejects.toThrow('invite link')
  relay.online = false
  await service.ensureChatExists('dev:new:1')
  expect(await db.chats.get('dev:new:1')).toMatchObject({ name: 'Offline Chat' })
})
