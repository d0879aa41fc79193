/*
 * Checks which stored knocks the feed lists, and which it drops because of what other tables say.
 * Knocks go in through `storeKnock`; then the tests change the rows around them and look again.
 * The first test is one long story on a single database, where later steps build on the rows left
 * by earlier ones, so their order matters. It follows a live subscription, while the last test
 * refreshes by hand.
 */
import { expect, it, vi } from 'vitest'
import { AccountDevice } from '@test/support/chat/account-device'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { CHATS_COLLECTION, chatRecordKey } from '@/chat/devices/chat-record'
import { valueId } from '@/collections/rules/records'
import { signInviteClaim } from '@/protocol/contact/invites'
import {
  buildChatKeyAsk,
  buildDirectRefused,
  buildDirectRequest,
} from '@/protocol/contact/knock-messages'
import type { KnockMessage } from '@/protocol/contact/knocks'
import { opaqueId } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import type { AvatarRow, ChatRow, LocalUserRow, SeatRow } from '@/storage/schema'
import { seatIdOf } from '@/storage/user/identities'
import { acceptLastOfferOf } from './accept-knock'
import { createKnockFeed } from './feed'
import { answerPendingKnock, pendingKnocks, storeKnock } from './inbox/knock-rows'

it('lists requests and the refusals of people we wrote to, and follows the table', async () => {
  const db = new ChatDatabase(opaqueId())
  const feed = createKnockFeed({ db, accept: vi.fn(), decline: vi.fn(), send: vi.fn() })
  // The sender's DID doubles as the knock's id, so the expectations can name people. Reception at
  // time 0 lets a date of 1 ms count as later than the knock.
  const arrives = (senderDid: string, content: KnockMessage) =>
    storeKnock(db, {
      id: senderDid,
      mailboxChatId: 'mailbox',
      senderDid,
      senderHotPublicKey: 'hot',
      kind: content.kind,
      content,
      receivedAt: new Date(0),
    })
  const invite = { chatId: 'tea', chatName: 'Tea', metaKey: 'm', contentKey: 'c', inviteToken: 't' }
  const request = buildDirectRequest({ invite: { ...invite, encryptionMode: 'enhanced' } })
  // Makes Boris somebody the user has written to: a refusal is listed only if its sender created
  // or is the target of a stored direct chat. Eve has no such chat, so hers stays out. The name
  // shown for Boris also comes from here, as a refusal carries none.
  await db.chats.put({ id: 'us', type: 'direct', targetDid: 'boris', name: 'Boris' } as ChatRow)
  await arrives('anna', { ...request, note: 'x'.repeat(300) } as KnockMessage)
  await arrives('boris', buildDirectRefused('blocked'))
  await arrives('eve', buildDirectRefused('blocked'))
  // Neither of these two becomes a row: a request without an invite, and an ask for a chat key,
  // which is no request for a direct chat.
  await arrives('vera', { kind: 'direct.request', v: 1 })
  await arrives('gleb', buildChatKeyAsk('tea'))

  // The first listener starts the live query. Without it or a refresh, `peek` would keep returning
  // the empty initial list.
  const stop = feed.onChanged(() => {})
  await until(() =>
    expect(
      feed
        .peek()
        .map(({ id }) => id)
        .sort(),
    ).toEqual(['anna', 'boris']),
  )
  expect(feed.peek().find(({ id }) => id === 'anna')?.text).toHaveLength(280)
  await db.knocks.update('anna', { status: 'declined' }) // in another tab
  await until(() =>
    expect(feed.peek()).toMatchObject([
      { id: 'boris', from: { name: 'Boris' }, refusal: 'blocked' },
    ]),
  )

  await arrives('dora', {
    ...request,
    invite: { ...request.invite, chatId: 'cake' },
  } as KnockMessage)
  await until(() => expect(feed.peek()).toHaveLength(2))
  // Another device of the account has accepted the request, and she has left the chat since.
  await db.avatars.put({ id: 'me', did: 'did:me' } as AvatarRow)
  await db.chats.put({ id: 'cake', type: 'direct', targetDid: 'did:me', name: 'Cake' } as ChatRow)
  await db.chatIntroductions.put({
    id: seatIdOf('cake', 'dora', 0),
    chatId: 'cake',
    avatarDid: 'dora',
    hotPublicKey: 'hot',
    isActive: false,
    leftAt: new Date(1),
  } as SeatRow)
  await db.chatIntroductions.put({
    id: 'seat',
    chatId: 'cake',
    avatarDid: 'did:me',
    hotPublicKey: 'hot',
    isActive: true,
  } as SeatRow)
  await until(() => expect(feed.peek()).toMatchObject([{ id: 'boris' }]))

  // It declines another one, whose next copy reaches this device only later.
  await db.localUsers.put({ id: 'user', syncChatId: 'storage' } as LocalUserRow)
  const place = { chatId: 'storage', owner: 'did:me', name: CHATS_COLLECTION }
  const key = chatRecordKey('pie')
  // Written before Emil's request for 'pie' is stored, so the answer is already there when the
  // feed first reads that request.
  await db.collectionValues.put({
    ...place,
    id: valueId(place.chatId, place.owner, place.name, key),
    key,
    pointer: { y: 'chat', i: 'pie' },
    state: { p: 'dev', jt: 0 },
    ts: 0,
    author: place.owner,
    recordId: 'declined',
  })
  const pie = { ...request, invite: { ...request.invite, chatId: 'pie' } }
  await arrives('emil', pie as KnockMessage)
  // The feed drops answered knocks from its list first and writes their status afterwards without
  // waiting, so the table has to be polled.
  await until(async () =>
    expect(await db.knocks.bulkGet(['dora', 'emil'])).toMatchObject([
      { status: 'accepted' },
      { status: 'declined' },
    ]),
  )
  expect(feed.peek()).toMatchObject([{ id: 'boris' }])

  // It accepts one whose sender has gone offline, so the chat's first events are missing.
  const inviteToken = await signInviteClaim('jam', 'fay', async () => 'signature')
  const jam = { ...request, invite: { ...request.invite, chatId: 'jam', inviteToken } }
  // Only `createdAt` differs between the two calls below: with 1 ms after the epoch the request
  // stays listed, with the present time it goes.
  const jamSince = (createdAt: Date) =>
    db.chats.put({ id: 'jam', type: 'direct', createdAt, assemblyMissing: 'genesis' } as ChatRow)
  // If we had been in the chat before, she may ask to come back.
  await jamSince(new Date(1))
  await arrives('fay', jam as KnockMessage)
  await until(() => expect(feed.peek()).toHaveLength(2))
  await jamSince(new Date())
  await until(() => expect(feed.peek()).toMatchObject([{ id: 'boris' }]))

  // Boris has changed his mind, and joined by the invite from before the refusal.
  await db.chatIntroductions.put({
    id: 'his seat',
    chatId: 'us',
    avatarDid: 'boris',
    hotPublicKey: 'hot',
    introducedAt: new Date(0),
    profileAt: new Date(1),
  } as SeatRow)
  // The seat's `introducedAt` of 0 is no later than the refusal, so that date alone would not end
  // it. The `profileAt` of 1 is later and takes precedence.
  await until(() => expect(feed.peek()).toEqual([]))
  // The refusal does not come back when the user deletes the chat and writes to him again.
  await until(async () =>
    expect(await db.knocks.get('boris')).toMatchObject({ status: 'declined' }),
  )
  stop()
})

it('no longer shows a refusal once the user has asked again, unless that is refused, too', async () => {
  const db = new ChatDatabase(opaqueId())
  const content = buildDirectRefused('blocked')
  const refuse = (id: string, receivedAt: Date) =>
    storeKnock(db, {
      id,
      mailboxChatId: 'mailbox',
      senderDid: 'boris',
      senderHotPublicKey: 'hot',
      kind: content.kind,
      content,
      receivedAt,
    })
  const send = vi.fn(async () => 'tea')
  // Has to change the table for real: after sending, the feed calls it for each earlier refusal,
  // and an empty mock would leave the row pending.
  const decline = (id: string) => answerPendingKnock(db, id, 'declined')
  const feed = createKnockFeed({ db, accept: vi.fn(), decline, send })
  await refuse('first', new Date(0))
  await feed.send({ to: 'boris', chat: 'tea' })
  expect(await pendingKnocks(db)).toEqual([])

  // The second refusal arrives while the request is still being sent, after the feed has noted the
  // time of asking. It answers this request, so it must not be dismissed with the earlier ones.
  send.mockImplementation(async () => {
    await refuse('second', new Date())
    return 'tea'
  })
  await feed.send({ to: 'boris', chat: 'tea' })
  expect(await pendingKnocks(db)).toMatchObject([{ id: 'second' }])
})

it('leaves out a request to come back to a chat for as long as the user blocks that chat', async () => {
  const phone = await AccountDevice.named('phone', await testRelay())
  const { db, service } = phone.client
  const chat = 'dev:anna:7UEm22SvzQ58'
  const keys = {
    metaKey: 'm',
    contentKey: 'c',
    inviteToken: 't',
    encryptionMode: 'enhanced',
  } as const
  const content = buildDirectRequest({ invite: { chatId: chat, chatName: 'Anna', ...keys } })
  await storeKnock(db, {
    id: 'knock',
    mailboxChatId: 'mailbox',
    senderDid: 'anna',
    senderHotPublicKey: 'hot',
    kind: content.kind,
    content,
    receivedAt: new Date(),
  })
  const feed = createKnockFeed({ db, accept: vi.fn(), decline: vi.fn(), send: vi.fn() })
  const shown = () => feed.refresh().then(() => feed.peek().length)
  expect(await shown()).toBe(1)
  expect(await phone.command('block.add', { chat })).toMatchObject({ ok: true })
  // The block filters the request out of the reading without answering it. Its row stays pending,
  // which is why it can return once the block is lifted.
  expect(await shown()).toBe(0)
  expect(await acceptLastOfferOf(service, 'anna')).toBeUndefined()
  expect(await phone.command('block.remove', { chat })).toMatchObject({ ok: true })
  expect(await shown()).toBe(1)
})
