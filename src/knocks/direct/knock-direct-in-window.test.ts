/*
 * Runs direct knocks between two chat clients on one test relay: Anna makes a direct chat and
 * knocks, and Boris's table of pending knocks shows what arrived. Each test starts with a fresh
 * pair who share one chat, because Anna's device looks there for his card. Delivery goes on after
 * the call returns, so arrivals are polled with `until`.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { untilJoined } from '@test/support/chat/group'
import { makeIdentity } from '@test/support/identity'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { pendingKnocks } from '../inbox/knock-rows'
import { cardOfMember } from '../direct-knocks'
import { knockDirectInWindow } from './knock-direct-in-window'

async function acquaintances() {
  const relay = await testRelay()
  const people = await Promise.all(
    ['anna', 'boris'].map(async (name) => (await ChatClient.named(name, relay)).openMailbox(relay)),
  )
  const [anna, boris] = people as [ChatClient, ChatClient]
  const common = await anna.create({ chatName: 'Common' })
  await anna.admit(boris, common)
  await untilJoined(common, people)
  return { anna, boris, common }
}

it('finds the card in a shared chat, and returns once the first knock has gone out', async () => {
  const { anna, boris } = await acquaintances()
  const chat = await anna.create({ chatType: 'direct', targetDid: boris.did })
  const knock = { to: boris.did, chat, text: 'Tea?', confirmed: true }
  expect(await knockDirectInWindow(anna.service, knock)).toBe(chat)
  await until(async () =>
    expect(await pendingKnocks(boris.db)).toMatchObject([{ content: { note: 'Tea?' } }]),
  )
})

it('reaches somebody who has left the only shared chat', async () => {
  const { anna, boris, common } = await acquaintances()
  await boris.service.leaveChat(common)
  // Anna's device must have taken in the departure first. With no card left for a member of this
  // chat, the knock has to rely on Boris's former seat.
  await until(async () => expect(await cardOfMember(anna.db, common, boris.did)).toBeNull())
  const chat = await anna.create({ chatType: 'direct', targetDid: boris.did })
  await knockDirectInWindow(anna.service, { to: boris.did, chat, confirmed: true })
  await until(async () => expect(await pendingKnocks(boris.db)).toHaveLength(1))
})

it('speaks as the identity that the chat belongs to, also while another one is current', async () => {
  const { anna, boris } = await acquaintances()
  const chat = await anna.create({ chatType: 'direct', targetDid: boris.did })
  const { keys, ports } = anna.service
  const other = await makeIdentity(anna.db, 'Anna at work', keys.keyStore)
  await keys.avatarKeys.loadFromDB(anna.db, [other.id])
  // No speaker is passed below, so the sender has to come from the seat in the chat, and the
  // expected DID stays Anna's.
  ports.identity.current = () => other
  await knockDirectInWindow(anna.service, { to: boris.did, chat, confirmed: true })
  await until(async () =>
    expect(await pendingKnocks(boris.db)).toMatchObject([{ senderDid: anna.did }]),
  )
})

it('shares no keys for a card of somebody else, a chat without keys, or an unasked user', async () => {
  const { anna, boris, common } = await acquaintances()
  const chat = await anna.create({ chatType: 'direct', targetDid: boris.did })
  const open = await anna.create({ chatType: 'channel', encryptionMode: 'none' })
  const [card, own] = await Promise.all(
    [boris, anna].map(async ({ did }) => (await cardOfMember(anna.db, common, did))!),
  )
  setKeySharingPolicy(() => true)
  // The spy lets the real export run and only records whether the rejected knocks got that far.
  const exported = vi.spyOn(anna.service.keys.chatKeys, 'exportDualKeys')
  const knock = (params: object) =>
    knockDirectInWindow(anna.service, {
      to: boris.did,
      chat,
      card: card!,
      confirmed: true,
      ...params,
    })
  await expect(knock({ card: own })).rejects.toThrow('somebody else')
  // Boris's DID with Anna's proof passes the comparison of DIDs, so it takes the check of the
  // proof to reject this card.
  await expect(knock({ card: { ...card, proof: own!.proof } })).rejects.toThrow('bad_proof')
  await expect(knock({ chat: undefined })).rejects.toThrow('needs a direct chat')
  await expect(knock({ confirmed: undefined })).rejects.toThrow('direct-knock')
  // Has to stand before the next case: there the card and the consent are in order, and the chat's
  // mode is only examined after the export has been tried.
  expect(exported).not.toHaveBeenCalled()
  await expect(knock({ chat: open })).rejects.toThrow()
  expect(await pendingKnocks(boris.db)).toEqual([])
})
