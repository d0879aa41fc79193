/*
 * Runs signed events through a device and checks what they leave in the chat's row. The subjects
 * are the name and picture, a class completed after the genesis, and the invite mode. Much of it
 * concerns order: events are delivered late, twice or reversed, and the outcome must depend on
 * their own times and not on their arrival. annasChat supplies a founded chat for each test, and
 * the tests then send further events from the creator or from others.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { Author, ChatDevice, envelopeOf, decodeEvent } from '@test/support/chat/chat'
import * as build from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import { genesisBuilder } from '@/protocol/events/genesis'
import type { ClassFields, ProtocolEvent } from '@/protocol/types'

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

/**
 * Creates Anna's chat. With `cls`, its genesis has an incomplete class, as old versions wrote it.
 */
async function annasChat(cls?: ClassFields) {
  const anna = await Author.named('Anna')
  const founded = await anna.found()
  let { chatId, genesis } = founded
  if (cls) {
    // Both modes are removed before cls is applied, so an empty cls leaves em and im undeclared
    // while ct stays.
    const unsigned: ProtocolEvent = {
      ...decodeEvent(genesis),
      em: undefined,
      im: undefined,
      ...cls,
    }
    const { sig } = await anna.sign(unsigned)
    // The chat id is derived from the genesis signature, so a genesis that is signed again needs a
    // new id as well.
    chatId = `kiv:tea:${await genesisBuilder.computeCryptoSuffix(sig)}`
    genesis = envelopeOf(chatId, 0, opaqueId(), { ...unsigned, sig })
  }
  const device = new ChatDevice()
  await device.open(chatId)
  await device.takeAll([await anna.join(chatId, 1), genesis])
  // The row is read again at each call, so a test sees the effect of the events it has just
  // delivered.
  return { anna, chatId, device, genesis, chat: () => device.db.chats.get(chatId) }
}

it('dates a chat by its genesis, not by when it appeared on this device', async () => {
  const { chat, genesis } = await annasChat()
  // The envelope's time is in microseconds, and Date expects milliseconds.
  expect(await chat()).toMatchObject({ foundedAt: new Date(genesis.ts / 1000) })
})

describe('chat name and picture', () => {
  it("the creator's latest change wins, in any arrival order", async () => {
    const { anna, chatId, device, genesis, chat } = await annasChat()
    // Two changes share the time 30, and "c" must win whether it arrives before or after "b". Its
    // empty avatar is a value too: it removes the picture and must not be taken for an absent
    // field.
    const changes = [
      { id: 'a', cat: 20, name: 'First' },
      { id: 'c', cat: 30, name: 'Last', avatar: '' },
      { id: 'b', cat: 30, name: 'Also at 30', avatar: 'picture' },
    ]
    for (const order of [changes, changes.toReversed()]) {
      // Clearing the clocks makes the second pass decide afresh; otherwise the winner of the first
      // pass would still hold. The old avatar gives the empty one something to replace.
      const asFounded = { avatar: 'old', nameClock: undefined, avatarClock: undefined }
      await device.db.chats.update(chatId, asFounded as object)
      for (const { id, cat, ...names } of order) {
        const change = { ...build.buildChatMetadataEnvelope(anna.did, names), cat }
        // A change that loses to a newer one is still accepted as an event; it just leaves the row
        // alone.
        expect(await device.take(await anna.write(chatId, 5, change, { id }))).toMatchObject({
          accepted: true,
        })
      }
      expect(await chat()).toMatchObject({ name: 'Last', avatar: '' })
    }
    // History sync delivers the genesis again; it must not restore the original name.
    await device.take(genesis)
    expect(await chat()).toMatchObject({ name: 'Last' })

    const boris = await Author.named('Boris')
    const other = build.buildChatMetadataEnvelope(boris.did, { name: 'Mine' })
    expect(await device.take(await boris.write(chatId, 6, other))).toMatchObject({
      reason: 'not_creator',
    })
  })

  it('a genesis that differs from the confirmed one is rejected', async () => {
    const { chatId, device, genesis } = await annasChat()
    // The name is altered but the old signature and chat id are kept.
    const renamed = envelopeOf(chatId, 0, opaqueId(), { ...decodeEvent(genesis), cn: 'Other' })
    expect(await device.take(renamed)).toMatchObject({ reason: 'genesis_mismatch' })
  })
})

describe('a genesis with an incomplete class', () => {
  // Builds a complete declaration with a proof for Anna's current hot key. The extra fields are
  // laid over it last, so a case can spoil a single part.
  const declare = async (anna: Author, chatId: string, fields: ClassFields, more = {}) => {
    const { publicKey: hotPublicKey } = anna.hot
    const didProof = await anna.vouchFor(anna.hot)
    const parts = { chatId, hotPublicKey, didProof, fields }
    const event = build.buildClassDeclarationEnvelope(anna.did, parts)
    return anna.write(chatId, 5, { ...event, ...more })
  }

  it('defers joins until the creator declares the missing fields', async () => {
    const { anna, chatId, device, chat } = await annasChat({ im: 'open' })
    const join = await anna.join(chatId, 1)
    // The name and creator do not depend on the class, so they are known even while the encryption
    // mode is not.
    expect(await chat()).toMatchObject({ name: 'Tea', creatorDid: anna.did })
    expect(await chat()).not.toHaveProperty('encryptionMode')
    expect(await device.take(join)).toMatchObject({ reason: 'class_unknown', retryable: true })

    // Each declaration breaks one rule: it repeats im, which the genesis already has; it picks an
    // encryption that does not allow "open"; it carries a chat name too; its proof is for another
    // key; or it has no proof.
    const refusals = {
      class_field_declared: declare(anna, chatId, { em: 'basic', im: 'closed' }),
      im_conflicts_class: declare(anna, chatId, { em: 'enhanced' }),
      declaration_mixed: declare(anna, chatId, { em: 'basic' }, { cn: 'Tea' }),
      did_proof_invalid: declare(anna, chatId, { em: 'basic' }, { pk: 'other' }),
      did_proof_missing: declare(anna, chatId, { em: 'basic' }, { cps: undefined }),
    }
    for (const [reason, declaration] of Object.entries(refusals))
      expect(await device.take(await declaration)).toMatchObject({ accepted: false, reason })

    // A repeated declaration must be stored once, which the single entry in classDeclarations
    // below confirms. That entry also shows that the refused ones left nothing behind.
    for (let times = 0; times < 2; times++)
      await device.take(await declare(anna, chatId, { em: 'basic' }))
    expect(await chat()).toMatchObject({
      type: 'group',
      encryptionMode: 'basic',
      inviteMode: 'open',
      classDeclarations: [{ em: 'basic' }],
    })
    // This is the very event that was deferred above, so the earlier refusal was not final.
    expect(await device.take(join)).toMatchObject({ accepted: true })
    expect(await device.processor.getGenesisFacts(chatId)).toMatchObject({
      encryptionMode: 'basic',
      classKnown: true,
    })
  })

  // Either declaration would complete the class alone, but they disagree on im. No winner is
  // picked: the row loses its class, and joins are refused outright instead of deferred.
  it("clears the chat's class when two declarations conflict", async () => {
    const { anna, chatId, device, chat } = await annasChat({})
    await device.take(await declare(anna, chatId, { em: 'basic', im: 'open' }))
    await device.take(await declare(anna, chatId, { em: 'basic', im: 'closed' }))
    for (const field of ['type', 'encryptionMode', 'inviteMode'])
      expect(await chat()).not.toHaveProperty(field)
    expect(await device.take(await anna.join(chatId, 6))).toMatchObject({
      reason: 'chat_class_invalid',
    })
  })
})

describe('invite mode changes', () => {
  it('the newest change wins, and a signed timestamp beats an unsigned one', async () => {
    const { anna, chatId, device, chat } = await annasChat()
    // Each step holds a time, a mode, whether the time is signed, and the mode expected
    // afterwards; the steps build on each other. The signed change at 3 beats the unsigned one at
    // 5, and the unsigned one at 9 cannot undo it. At equal times "closed" wins in either order,
    // as the third step and the last two show.
    const steps: [number, 'open' | 'closed', boolean, string][] = [
      [5, 'closed', false, 'closed'],
      [4, 'open', false, 'closed'],
      [5, 'open', false, 'closed'],
      [3, 'open', true, 'open'],
      [9, 'closed', false, 'open'],
      [3, 'closed', true, 'closed'],
      [3, 'open', true, 'closed'],
    ]
    for (const [at, mode, bound, expected] of steps) {
      const change = build.buildAccessChangeEnvelope(anna.did, mode)
      const result = await device.take(await anna.write(chatId, at, change, { bound }))
      expect(result).toMatchObject({ accepted: true })
      expect(await chat()).toMatchObject({ inviteMode: expected })
    }
  })

  it('leave in who joined before the chat was closed, although it has been opened again', async () => {
    const { anna, chatId, device } = await annasChat()
    // The reopening at 6 arrives before the closing at 4, so the chat ends up open although it was
    // closed from 4 to 6. A join dated 3 precedes the closing, and one dated 5 falls inside it.
    for (const [at, mode] of [
      [6, 'open'],
      [4, 'closed'],
    ] as const)
      await device.take(
        await anna.write(chatId, at, build.buildAccessChangeEnvelope(anna.did, mode)),
      )
    const inviteToken = await anna.token(chatId)
    // Each call creates a new author, so the second join is not affected by the seat that the
    // first one gained.
    const joinAt = async (at: number) =>
      device.take(await (await Author.named('Boris')).join(chatId, at, { inviteToken }))
    expect(await joinAt(3)).toMatchObject({ accepted: true })
    expect(await joinAt(5)).toMatchObject({ accepted: false, reason: 'seat_not_announced' })
  })

  it('decide on each join by its own time, whatever the order in which they arrive', async () => {
    const { anna, chatId, device } = await annasChat()
    const inviteToken = await anna.token(chatId)
    const early = await (await Author.named('Boris')).join(chatId, 5, { inviteToken })
    // Sorted by time, the chat is closed from 4 to 6 and from 8 to 10, and open otherwise. The
    // early join at 5 falls in the first gap, so it must be refused after every step, even once
    // later openings are known.
    for (const [at, mode, clockAhead = 0] of [
      [4, 'closed'],
      [8, 'closed', -7],
      [6, 'open'],
      [10, 'open'],
      [3, 'open'],
    ] as const) {
      const change = build.buildAccessChangeEnvelope(anna.did, mode)
      // The sender's clock offset is given in microseconds. The second change is written at 1 by a
      // clock 7 seconds behind, so it counts as 8. Taken at face value it would close the chat at
      // 1, wrongly refusing the join at 2 and admitting the one at 9.
      const dated = { ...change, o: clockAhead * 1_000_000 }
      await device.take(await anna.write(chatId, at + clockAhead, dated))
      expect(await device.take(early), `after ${at}`).toMatchObject({ accepted: false })
    }
    for (const [at, accepted] of [
      [2, true],
      [7, true],
      [9, false],
      [11, true],
    ] as const) {
      const join = await (await Author.named('Vera')).join(chatId, at, { inviteToken })
      expect(await device.take(join), `join at ${at}`).toMatchObject({ accepted })
    }
  })

  it('are allowed only for the creator, and only with basic encryption', async () => {
    const { chatId, device } = await annasChat()
    const boris = await Author.named('Boris')
    const change = await boris.write(
      chatId,
      5,
      build.buildAccessChangeEnvelope(boris.did, 'closed'),
    )
    expect(await device.take(change)).toMatchObject({ reason: 'not_creator' })

    // Enhanced encryption fixes the invite mode as "closed", so even the creator cannot open this
    // chat.
    const closed = await annasChat({ em: 'enhanced', im: 'closed' })
    const opening = build.buildAccessChangeEnvelope(closed.anna.did, 'open')
    expect(
      await closed.device.take(await closed.anna.write(closed.chatId, 5, opening)),
    ).toMatchObject({ reason: 'class_immutable' })
  })
})
