/*
 * Dates a message or a whole chat at the edge of what a Date can hold, or beyond it, and checks
 * that clients can still open the chat and pass on its history. The first test injects a message
 * with an extreme `ts` or offset `o` and reads it back after a restart. The second founds a chat
 * at that edge through a replaced genesis builder, adds an equally early message and lets a
 * newcomer catch up.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf } from '@test/support/chat/group'
import { chatWithHostile, HostileMember, inject } from '@test/support/chat/hostile'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { buildGenesisEnvelope, buildMessageEnvelope } from '@/protocol/events/builders'
import { genesisBuilder } from '@/protocol/events/genesis'
import { createChatEngine } from '@/stores/chat/create-chat-engine'

/**
 * The earliest time a JavaScript Date can represent, in milliseconds. One millisecond less gives
 * an invalid date, whose `toISOString` throws. Event times are in microseconds, so the tests
 * multiply it by 1000, which gives -8.64e18.
 */
const FIRST_DATE_MS = -8.64e15

it.each([
  ['the first possible moment', { ts: FIRST_DATE_MS * 1000 }, 0],
  ['beyond all dates', { ts: 1e300 }, 0],
  ['the first possible moment by its offset', {}, 8.64e18],
  ['the last possible moment by its offset', {}, -8.64e18],
])('opens a chat after a restart although a message is dated %s', async (_, options, o) => {
  const { chat, anna, boris, mallory } = await chatWithHostile()
  // Receivers take `ts - o` as the time of writing. An offset of 8.64e18 therefore moves a message
  // with an ordinary `ts` to about the first possible moment, and a negative one to about the
  // last.
  const message = { ...buildMessageEnvelope(mallory.did, 'Once upon a time'), o }
  const envelope = await mallory.seal(message, options)
  for (const each of [anna, boris]) await inject(each, envelope)
  const again = await boris.restart()
  await createChatEngine(again.service).open(chat, again.avatar)
  expect(await again.messages(chat)).toMatchObject([{ text: 'Once upon a time' }])
})

it('gives a newcomer the members and history of a chat founded at the first possible moment', async () => {
  // The date has to be set before signing, because the signature covers it and the chat id is
  // derived from the signature. Changing `cat` on a finished genesis would break both.
  const create = vi.spyOn(genesisBuilder, 'create').mockImplementationOnce(async (facts, sign) => {
    const { creatorDid, chatName, chatType } = facts
    const genesis = buildGenesisEnvelope(creatorDid, chatName, chatType, facts)
    genesis.cat = FIRST_DATE_MS
    if (typeof sign === 'string') throw new Error('The chat service signs with a function')
    genesis.sig = await sign(genesis)
    const cryptoSuffix = await genesisBuilder.computeCryptoSuffix(String(genesis.sig))
    return { genesis, cryptoSuffix, chatId: `dev:tea:${cryptoSuffix}` }
  })
  const relay = await testRelay()
  relay.set({ replayMs: 0 })
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], {
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  // Without this check the test could pass on a chat with an ordinary founding date, if `groupOf`
  // no longer called the spied method.
  expect(create).toHaveBeenCalled()
  const [anna] = all
  const early = { ts: FIRST_DATE_MS * 1000 }
  const founder = new HostileMember(anna, chat)
  const first = await founder.seal(buildMessageEnvelope(anna.did, 'First'), early)
  for (const each of all) await inject(each, first)

  const vera = await ChatClient.named('vera', relay)
  await anna.admit(vera, chat)
  await until(async () => {
    expect((await vera.members(chat)).map(({ name }) => name).sort()).toEqual([
      'anna',
      'boris',
      'vera',
    ])
    expect(await vera.messages(chat)).toMatchObject([{ text: 'First' }])
  })
})
