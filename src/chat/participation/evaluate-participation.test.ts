/*
 * Runs the participation step against a test device's real tables: Boris belongs to a chat that
 * Anna founded, leaves it, and may return. The setup stores three membership events and one
 * message, so each test can tell a kept log from erased content. Tests then feed in further
 * events, move the date and evaluate again, comparing the returned state with the stored rows.
 * Date and relay clock are separate inputs: moving the date makes nothing due until the clock is
 * measured again. The last groups cover the check before a return and the rebuilding of seats from
 * the log.
 */
import { Dexie } from 'dexie'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { Author, ChatDevice } from '@test/support/chat/chat'
import type { TransportEnvelope } from '@/protocol/types'
import type { ChatRow } from '@/storage/schema'
import { advanceReadCursor, getReadCursor } from '@/storage/messages/read-cursors'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { DEPARTED_SERVING_MS, LEAVING_GRACE_MS } from '@/sync/participation'
import { testContext } from '@test/support/chat/test-context'
import { fakeSync } from '@test/support/fakes/chat-ports'
import type { ChatContext } from '../chat-context'
import {
  evaluateAllParticipation,
  evaluateParticipation,
  keepEvaluatingParticipation,
} from './evaluate-participation'
import { rematerializeAllChats } from './rebuild-membership'
import { returnCheck } from './return-check'
import { until } from '@test/support/until'

let anna: Author
let boris: Author
let device: ChatDevice
let context: ChatContext
let chatId: string
let borisJoined: TransportEnvelope

const unsubscribe = vi.fn()
const requestSync = vi.fn(async () => {})
/**
 * Vitest moves `vi.mock` above the imports, so its factory runs before ordinary constants of this
 * module exist. Only a hoisted mock can be used in it.
 */
const materializeBacklog = vi.hoisted(() =>
  vi.fn<(context: unknown, chatId: string) => Promise<number>>(),
)
vi.mock('../receive/backlog', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  materializeBacklog,
}))

/** Sets up Boris's device in a chat that Anna created. */
beforeEach(async () => {
  // Clears the recorded calls of the mocks above, which outlive a single test. The expectations of
  // exactly one call would otherwise count calls from earlier tests.
  vi.clearAllMocks()
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  ;[anna, boris] = [await Author.named('Anna'), await Author.named('Boris')]
  device = new ChatDevice()
  const founded = await anna.found()
  chatId = founded.chatId
  await device.db.avatars.put({ id: 'me', name: 'Boris', did: boris.did } as never)
  await device.open(chatId)
  // Ties the chat to Boris: `ownDid` follows this id to the avatar row and takes its DID. Without
  // it, the evaluation would use the DID of the event store's actor.
  await device.db.chats.update(chatId, { participantAvatarId: 'me' })
  borisJoined = await boris.join(chatId, 2, { inviteToken: await anna.token(chatId) })
  await device.takeAll([founded.genesis, await anna.join(chatId, 1), borisJoined])
  await device.db.saveMessage({
    id: 'tea',
    chatId,
    senderAvatarId: anna.did,
    type: 'text',
    content: 'Tea?',
    createdAt: new Date(),
    ts: Date.now() * 1000,
    status: 'sent',
  })

  const { db, state, processor, chatKeys } = device
  // Takes the envelopes of all pending rows once more and returns their number. The rejoin test
  // depends on this to get erased timeline rows back from the log.
  materializeBacklog.mockImplementation(async (_, id) => {
    const rows = await db.pendingRawEvents(id)
    await device.takeAll(rows.map(({ envelope }) => JSON.parse(envelope) as TransportEnvelope))
    return rows.length
  })
  context = testContext(
    {
      db,
      state,
      membership: processor,
      servicesUp: true,
      sync: fakeSync({ requestSync }),
    },
    { chatKeys },
  )
  vi.spyOn(context.wsAdapter, 'unsubscribe').mockImplementation(unsubscribe)
  // Erasing needs a date told by a relay. Without a measurement, `now` would be 0 for a chat
  // already left, and no deadline would ever be reached.
  measureClock(0)
})

// A faked date would otherwise leak into the next test's setup.
afterEach(() => void vi.useRealTimers())

const chat = () => device.db.chats.get(chatId) as Promise<ChatRow>
const evaluate = () => evaluateParticipation(context, chatId)
/**
 * Only delivers the event, which closes the seat. The departure is not noted in the chat's row
 * until an evaluation runs.
 */
const leave = async () => device.take(await boris.leave(chatId, 10))

/**
 * Calls add up, because `Date.now()` already returns the moved date on the second call. Only
 * `Date` is faked, so the database and `until` keep their real timers. The clock is measured again
 * because erasing does not follow the device's date alone.
 */
function letPass(ms: number): void {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ms })
  measureClock(0)
}

describe('after leaving a chat', () => {
  it('keeps everything for a week, then only the membership log, then erases the chat', async () => {
    expect(await evaluate()).toBe('member')
    await leave()
    expect(await evaluate()).toBe('leaving')
    letPass(LEAVING_GRACE_MS - 1000)
    expect(await evaluate()).toBe('leaving')
    expect(await device.db.messagesView.get('tea')).toBeDefined()

    // Now one second past the week: the grace period minus 1000 ms, plus 2000 ms.
    letPass(2000)
    expect(await evaluate()).toBe('departed')
    expect(await device.db.messagesView.count()).toBe(0)
    // The three events from the setup and the leave. Retiring a chat erases its messages but must
    // keep all four for members who still request them.
    expect(await device.db.rawEvents.where({ chatId }).count()).toBe(4)
    expect(await device.seat(chatId, anna)).toMatchObject({ isActive: true })

    await device.db.chatFolders.put({
      id: 'system-trash',
      name: 'Trash',
      order: 0,
      isSystem: true,
      includedChatIds: [chatId, 'other'],
    })
    // Adds the rest of the serving time, so the total since leaving is `DEPARTED_SERVING_MS` plus
    // one second.
    letPass(DEPARTED_SERVING_MS - LEAVING_GRACE_MS)
    expect(await evaluate()).toBe('gone')
    expect(await chat()).toBeUndefined()
    expect(await device.db.rawEvents.count()).toBe(0)
    const trash = await device.db.chatFolders.get('system-trash')
    expect(trash?.includedChatIds).toEqual(['other'])
    // Unsubscribing is the last step of a purge and no part of retiring, so one call shows that
    // the purge ran to its end.
    expect(unsubscribe).toHaveBeenCalledExactlyOnceWith(chatId)
  })

  it('erases the messages when the week is over, also on a page that stays open', async () => {
    // `setInterval` has to be faked before the hourly repeat is registered, or advancing the
    // timers would not fire it.
    vi.useFakeTimers({ toFake: ['Date', 'setInterval'] })
    await leave()
    await keepEvaluatingParticipation(context)
    vi.setSystemTime(Date.now() + LEAVING_GRACE_MS)
    measureClock(0)
    // Setting the system time fires no timers, so the state stays as the first run left it until
    // the hour below has passed.
    expect((await chat()).participation?.state).toBe('leaving')
    vi.advanceTimersByTime(3_600_000)
    await until(async () => expect((await chat()).participation?.state).toBe('departed'))
    expect(await device.db.messagesView.count()).toBe(0)
  })

  it('erases nothing by this device’s date alone, and catches up once a relay tells the date', async () => {
    await leave()
    await evaluate()
    // Moves the device's date without a new measurement, as if the user had changed it by hand.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + DEPARTED_SERVING_MS })
    expect(await evaluate()).toBe('leaving')
    // With no relay date left, the next call also registers for the moment when one arrives. The
    // measurement further down triggers that evaluation.
    clockOffsets.reset()
    await keepEvaluatingParticipation(context)
    expect(await device.db.messagesView.get('tea')).toBeDefined()

    measureClock(0)
    await until(async () => expect(await chat()).toBeUndefined())
  })

  it('erases nothing early although a relay with a slow clock was the first to tell the date', async () => {
    clockOffsets.reset()
    measureClock(DEPARTED_SERVING_MS)
    await leave()
    // The exit is noted by the device's date. Had it been noted by the slow relay's, it would seem
    // a whole serving time old once the clock is corrected below, and the chat would be erased.
    expect(await evaluate()).toBe('leaving')
    clockOffsets.reset()
    measureClock(0)
    expect(await evaluate()).toBe('leaving')
  })

  it('a new join restores membership, even without its timeline row', async () => {
    await leave()
    await evaluate()
    const join = await boris.join(chatId, 20, { inviteToken: await anna.token(chatId) })
    await device.take(join)
    // Without this row the log shows no new join, so `ownSeat` has to take the time of joining
    // from the seat's `introducedAt`.
    await device.db.messagesView.delete(join.id)
    letPass(LEAVING_GRACE_MS)
    expect(await evaluate()).toBe('member')
    expect(await device.db.messagesView.get('tea')).toBeDefined()
    // The evaluation does not wait for the catch-up, so its sync request may come later.
    await until(() => expect(requestSync).toHaveBeenCalledExactlyOnceWith(chatId))
  })

  it('a return also counts if it arrives while the departure is being stored', async () => {
    await leave()
    const join = await boris.join(chatId, 20, { inviteToken: await anna.token(chatId) })
    const { chats } = device.db
    const update = chats.update.bind(chats)
    // Interrupts the first write, which marks the departure: the join arrives and is evaluated
    // while the stored state is still "member", and only then is the mark written. The outer
    // evaluation must notice the active seat afterwards and run again, or the chat would stay
    // "leaving".
    vi.spyOn(chats, 'update').mockImplementationOnce((...change) =>
      Dexie.Promise.resolve(device.take(join).then(evaluate)).then(() => update(...change)),
    )
    expect(await evaluate()).toBe('member')
    expect((await chat()).participation?.state).toBe('member')
  })

  it.each([
    ['a new invite', true],
    ['an invite that arrives together with our departure from another device', false],
  ])('%s does not restore membership, but we can still return', async (_, isNoted) => {
    await leave()
    if (isNoted) await evaluate()
    // Without a chat key, `returnCheck` would answer "no-key".
    await device.chatKeys.generateDualKeys(chatId)
    await device.take(await anna.invite(chatId, 20, boris))
    expect(await device.seat(chatId, boris)).toMatchObject({ isActive: true })
    // The seat is active, but Boris has not joined again. An open seat alone must not end the
    // departure.
    expect(await evaluate()).toBe('leaving')
    const identity = { did: boris.did, hotPublicKey: boris.hot.publicKey }
    expect(await returnCheck(context, chatId, identity)).toBeUndefined()
  })

  it('rebuilds the membership history when our rejoin arrives after the messages were erased', async () => {
    await leave()
    await evaluate()
    letPass(LEAVING_GRACE_MS)
    expect(await evaluate()).toBe('departed')
    await device.take(await boris.join(chatId, 20, { inviteToken: await anna.token(chatId) }))
    expect(await evaluate()).toBe('member')
    // The sync request is the last step of the catch-up, so the rebuilt history can be read once
    // it has been made.
    await until(() => expect(requestSync).toHaveBeenCalled())
    // Just after the first join, long before the rejoin: the earlier periods must be back, too,
    // not only the newest one.
    const at = borisJoined.ts + 1
    expect(await device.state.membershipPeriods.wasMemberAt(chatId, anna.did, at, device.db)).toBe(
      true,
    )
    expect(await device.db.messagesView.get(borisJoined.id)).toBeDefined()
    // The messages have to come from the other members.
    expect(await chat()).toMatchObject({ lacksHistory: true })
  })

  it.each([
    ['before', 'leaving', 0],
    ['after', 'member', 1],
  ])('a link that was opened %s the departure makes us "%s"', async (_, state, laterMs) => {
    await leave()
    // With 0 ms the link is exactly as old as the departure, which is not newer, so the exit is
    // noted. With 1 ms it is newer, and the state stays "member".
    const at = Number((await device.seat(chatId, boris))!.leftAt) + laterMs
    const linkOpenedAsMember = { inviteToken: 'token', inviterDid: anna.did, at }
    await device.db.chats.update(chatId, { linkOpenedAsMember })
    expect(await evaluate()).toBe(state)
  })

  it('being removed does not count as leaving', async () => {
    await device.take(await anna.remove(chatId, 10, boris))
    expect(await evaluate()).toBe('member')
    expect((await chat()).participation).toBeUndefined()
  })
})

it('does not read the membership history of a chat in which we have a seat', async () => {
  // The membership log is read through `where` on this table, so a call would mean that the early
  // return for an active seat was missed.
  const read = vi.spyOn(device.db.messagesView, 'where')
  expect(await evaluate()).toBe('member')
  expect(read).not.toHaveBeenCalled()
})

it('moves a restored chat, with its read position, to the identity that has a seat there', async () => {
  const { db } = device
  await db.avatars.put({ id: 'main', name: 'Boris at work', did: 'did:work' } as never)
  // `did:work` has no seat in the chat, which puts the chat in doubt and makes the evaluation look
  // for a local identity that has one.
  await db.chats.update(chatId, { participantAvatarId: 'main' })
  await advanceReadCursor(db, chatId, 'did:work', 7, 'tea')
  await evaluateAllParticipation(context)
  expect(await chat()).toMatchObject({ participantAvatarId: 'me' })
  expect(await getReadCursor(db, chatId, boris.did)).toMatchObject({ lastReadTs: 7 })
})

it('evaluateAllParticipation checks only chats that may have been left, and continues after a failure', async () => {
  await leave()
  const plain = { ...(await chat()), id: 'plain' }
  await device.db.chats.bulkPut([plain, { ...plain, id: 'a-broken' }])
  // Gives Boris an active seat in "plain" by copying Anna's, so that chat is skipped. "a-broken"
  // gets no seat and is therefore checked.
  const seat = { ...(await device.seat(chatId, anna))!, avatarDid: boris.did }
  await device.db.chatIntroductions.put({ ...seat, id: 'plain', chatId: 'plain' })
  const read = vi.spyOn(device.db.chats, 'get')
  // Only the first read fails, which is the one for "a-broken". The left chat after it must still
  // be evaluated.
  read.mockRejectedValueOnce(new Error('no'))
  await evaluateAllParticipation(context)
  expect(read.mock.calls.map(([id]) => id)).toEqual(['a-broken', chatId])
  expect((await chat()).participation?.state).toBe('leaving')
})

describe('returnCheck', () => {
  const check = () =>
    returnCheck(context, chatId, { did: boris.did, hotPublicKey: boris.hot.publicKey })

  it('requires a voluntary leave, an unrotated chat key and the right to join', async () => {
    expect(await check()).toBe('not-left')
    await leave()
    await evaluate()
    expect(await check()).toBe('no-key')
    await device.chatKeys.generateDualKeys(chatId)
    expect(await check()).toBeUndefined()
    const leftAt = (await device.seat(chatId, boris))!.leftAt!.getTime()
    // A key epoch 1 ms after the departure counts as rotated. One equal to it, as set below,
    // passes, so the check goes on to the forged token.
    await device.db.chats.update(chatId, { keyEpochAt: leftAt + 1 })
    expect(await check()).toBe('key-rotated')
    await device.db.chats.update(chatId, { keyEpochAt: leftAt, inviteToken: 'forged' })
    expect(await check()).toBe('no-right')
  })

  it('refuses a member who was removed', async () => {
    await leave()
    await evaluate()
    const seat = (await device.seat(chatId, boris))!
    // Changes only the reason on the seat. The chat's row still says "leaving", so the refusal has
    // to come from the seat.
    await device.db.chatIntroductions.update(seat.id, { leftReason: 'removed' })
    expect(await check()).toBe('not-left')
  })
})

describe('rematerializeAllChats', () => {
  it('rebuilds the same seats, even while a backlog sweep is running', async () => {
    await device.take(await anna.remove(chatId, 10, boris))
    // The row id is kept apart because a rebuilt seat need not have the same one. Everything else
    // must match.
    const { id: _, ...before } = (await device.seat(chatId, boris))!
    await device.db.chatIntroductions.update(_, { avatarName: 'Wrong', isActive: true })
    // No event could have a later time than `Infinity`, so this value would block every picture
    // change if the rebuild kept it.
    await device.db.chats.update(chatId, { pictureFileClock: { ts: Infinity, id: 'wrong' } })

    context.backlogSweeping.add(chatId)
    // The first call applies nothing and the running sweep ends only a timer turn later, so the
    // seats come out right only if the rebuild tries again.
    materializeBacklog.mockImplementationOnce(async () => {
      setTimeout(() => context.backlogSweeping.delete(chatId))
      return 0
    })
    expect(await rematerializeAllChats(context)).toEqual([{ chatId, title: 'Tea', events: 4 }])
    expect(await device.seat(chatId, boris)).toMatchObject(before)
    expect(await device.db.chats.get(chatId)).not.toHaveProperty('pictureFileClock')
  })

  it('throws without deleting anything if the services have not started', async () => {
    Object.assign(context, { servicesUp: false })
    await expect(rematerializeAllChats(context)).rejects.toThrow()
    // The seats of Anna and Boris are both still there.
    expect(await device.db.chatIntroductions.count()).toBe(2)
  })
})
