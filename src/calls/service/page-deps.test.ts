/*
 * Runs the dependencies that connect calls to the chat against small groups on a test relay. Two
 * tests read the list of people who can answer a call, which comes from the membership cache and,
 * for a channel, from the members' roles. The other two follow call events: who can open them, and
 * how the caller is found again from the stored log. Changes by one member reach the others
 * through the relay, so most expectations are polled.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { groupOf } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import type { CallsPort } from '@/chat/ports'
import { enhancedRecipients } from '@/chat/send/recipients'
import { sealEvent } from '@/chat/send/sealing'
import {
  buildCallEnterEnvelope,
  buildCallJoinEnvelope,
  buildCallOfferEnvelope,
} from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'
import { PageCallService } from './call-service'
import { createCallDeps } from './page-deps'

it('expects no answer to a call from somebody who was invited and has not come', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  await anna.service.announceInvitee(chat, { inviteeDid: 'did:kiv:guest' })
  const calls = createCallDeps(anna.service)
  // The guest is announced but has not joined, and Anna's own id is filtered out, so only Boris is
  // left.
  expect(await calls.getChatPeers(chat)).toEqual([boris.did])
  await boris.service.leaveChat(chat)
  await until(() => expect(calls.hasPeers(chat)).toBe(false))
})

it('expects an answer to a call in a channel only from its authors', async () => {
  const creation = { chatType: 'channel', encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris', 'clara'], creation)
  const [anna, boris, clara] = all
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did, role: 'admin' })
  const peersOf = ({ service }: typeof anna) => createCallDeps(service).getChatPeers(chat)
  // Nobody is listed as their own peer: of the two authors, Anna sees Boris, Boris sees Anna, and
  // Clara, a reader, sees both.
  await until(async () => expect(await peersOf(anna)).toEqual([boris.did]))
  await until(async () => expect(await peersOf(boris)).toEqual([anna.did]))
  await until(async () => expect(await peersOf(clara)).toEqual([anna.did, boris.did]))
  // Boris keeps his seat and loses only the role, so he must drop out by the check for authors,
  // not by the one for membership.
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did, role: 'member' })
  await until(async () => expect(await peersOf(anna)).toEqual([]))
  await until(async () => expect(await peersOf(clara)).toEqual([anna.did]))
})

it('hears of a call only while the others encrypt its events for the user too', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris', 'clara'])
  const [anna, boris, clara] = all
  const handleEvent = vi.fn<CallsPort['handleEvent']>()
  boris.service.ports.calls = { handleEvent, queryCall: vi.fn() }
  const cid = 'c'.repeat(32)
  const events = [
    buildCallEnterEnvelope(anna.did, cid, 'phone'),
    buildCallJoinEnvelope(anna.did, cid, Date.now(), { device: 'phone' }),
  ]
  const members = await enhancedRecipients(anna.service, chat, anna.avatar, 'CJ')
  // Anna has removed Boris, who does not know it yet.
  for (const recipients of [[anna.did, clara.did], members])
    for (const event of events) {
      // A new id and time for each envelope keep the second round from being a repeat of the
      // first.
      const binding = { chatId: chat, id: opaqueId(), ts: nowMicroseconds() }
      const sealed = await sealEvent(anna.service, anna.avatar, event, binding, { recipients })
      await boris.service.ingestTransport(sealed, 'live')
    }
  // Four envelopes are ingested, two per list of recipients. Only the two sealed for the full list
  // reach the handler.
  await until(() => expect(handleEvent).toHaveBeenCalledTimes(2))
  expect(handleEvent.mock.calls.map(([, { T, D }]) => [T, D])).toEqual([
    ['CN', 'phone'],
    ['CJ', 'phone'],
  ])
})

it('names who calls after a reload, though somebody else is heard first', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris', 'clara'])
  const [anna, boris, clara] = all
  const cid = 'c'.repeat(32)
  await anna.service.sendCallStreamEvent(buildCallOfferEnvelope(anna.did, cid, 'audio', 'a'), chat)
  await anna.service.sendCallStreamEvent(buildCallEnterEnvelope(anna.did, cid, 'a'), chat)
  await boris.service.sendCallStreamEvent(buildCallEnterEnvelope(boris.did, cid, 'b'), chat)
  // The lookup of the offer reads Clara's stored events, so both entries must be there before the
  // heartbeat arrives.
  await until(async () => expect(await clara.db.eventsOfTypes(chat, ['CN'])).toHaveLength(2))

  // This service starts with no memory of the call, as after a reload.
  const calls = new PageCallService(createCallDeps(clara.service))
  onTestFinished(() => calls.reset())
  const options = { device: 'b', secondsTalked: 3 }
  const heartbeat = buildCallJoinEnvelope(boris.did, cid, Date.now(), options)
  calls.handleEvent(chat, heartbeat, { arrival: 'live' })
  await until(() => expect(calls.viewFor(chat).caller?.did).toBe(anna.did))
  // The stored offer names Anna but no device. That comes from the entry whose spot has her id, so
  // Boris's device "b" is passed over.
  expect(calls.observedCall(chat)?.fromDevice).toBe('a')
})
