/*
 * Exercises membership, access, muting, key rotation and retention with real clients that talk
 * through a test relay. A test usually issues commands through one user's contract, then checks
 * that user's chat list and the databases on both sides. Effects that cross the relay or run in
 * the background are polled with `until`, while refusals are compared directly. Some tests edit
 * the database or replace an engine method to reproduce a state that ordinary commands reach only
 * by unlucky timing.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { contractDeps } from '@test/support/chat/contract'
import { groupOf, untilAllRead, untilJoined } from '@test/support/chat/group'
import { invite, join, openInvitation, rejoin } from '@test/support/chat/joining'
import { updateAvatar } from '@test/support/chat/update-avatar'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { ValueLatch } from '@/base/latch'
import { sleep } from '@/base/sleep'
import { buildReadPositionEnvelope } from '@/protocol/events/builders'
import { MUTE_FOREVER } from '@/protocol/time'
import { whenErased } from '@/storage/cleanup/retention'
import type { ChatRow } from '../../contract/types'
import { LocalClient } from '../local-client'

/**
 * Creation settings shared by most tests. Tests that leave them out get the defaults of the
 * helpers instead.
 */
const OPEN = { encryptionMode: 'basic', inviteMode: 'open' } as const

// Vitest runs the returned function after each test, so the stubbed address does not leak into the
// next one.
beforeEach(() => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  return () => void vi.unstubAllGlobals()
})

/** Returns a client's contract, and the live row of one chat in its chat list. */
function screenOf({ service, avatar }: ChatClient, chat: string) {
  // The avatar is passed as a function, and the contract calls it when it needs the current one.
  const contract = new LocalClient(contractDeps(service, () => avatar))
  let rows: ChatRow[] = []
  // `watch` returns its own unsubscribe function, which is registered to run when the test ends.
  // The callback replaces the whole array, so `untilRow` must read `rows` anew at each attempt.
  onTestFinished(contract.watch('chats', {}, (value) => (rows = value)))
  const command: LocalClient['command'] = (...call) => contract.command(...call)
  // A chat that is not in the list yet gives undefined, which fails the match and keeps the
  // polling going.
  const untilRow = (facts: Partial<ChatRow>) =>
    until(() => expect(rows.find(({ id }) => id === chat)).toMatchObject(facts))
  return { command, untilRow }
}

const loggedCount = ({ db }: ChatClient, chatId: string) => db.rawEvents.where({ chatId }).count()
const DENIED = { ok: false, code: 'denied' }

it('denies a removed member sending, and lets them leave and erase the chat without an event', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], OPEN)
  const [anna, boris] = all
  const screen = screenOf(boris, chat)
  // Purging requires having left, so a current member is refused and the chat stays usable for the
  // rest of the test.
  expect(await screen.command('chat.purge', { chat })).toMatchObject({ code: 'not-left' })

  await screenOf(anna, chat).command('member.remove', { chat, did: boris.did })
  await screen.untilRow({ isRemoved: true })
  expect(await screen.command('send', { chat, text: 'Hello?' })).toMatchObject(DENIED)
  expect(await screen.command('invite.create', { chat, confirmed: true })).toMatchObject(DENIED)
  expect(await boris.messages(chat)).toEqual([])

  // He has already lost his seat, so leaving is a local step. The log must hold no `L` event,
  // although his participation becomes `leaving` and the purge is then accepted.
  await boris.service.leaveChat(chat)
  expect(await boris.db.eventsOfTypes(chat, ['L'])).toEqual([])
  expect(await boris.service.evaluateParticipation(chat)).toBe('leaving')
  await screen.untilRow({ returnable: false })
  expect(await screen.command('chat.purge', { chat })).toMatchObject({ ok: true })
  // Counts raw events, not only visible messages, to prove that the log itself is gone.
  expect(await loggedCount(boris, chat)).toBe(0)
})

it('lets a member come back to the missed messages, but not after a key rotation', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], OPEN)
  const [anna, boris] = all
  const [annas, borises] = [screenOf(anna, chat), screenOf(boris, chat)]
  // Waits on both sides: Anna must have processed the departure, and Boris's list must offer the
  // return. Without the first wait, her next message or rotation could still count him as a
  // member.
  const leave = async () => {
    await boris.service.leaveChat(chat)
    await until(async () => expect(await anna.members(chat)).toHaveLength(1))
    await borises.untilRow({ returnable: true })
  }
  await leave()
  // Sent while Boris is away, so he can read it later only if the return also brings the missed
  // events.
  await anna.say(chat, 'Where are you?')
  expect(await borises.command('chat.return', { chat })).toMatchObject({ ok: true })
  await untilAllRead(chat, all, ['Where are you?'])
  await until(async () => expect(await anna.members(chat)).toHaveLength(2))

  await leave()
  // The second absence differs from the first only in this rotation, which is therefore what makes
  // the return impossible.
  expect(await annas.command('chat.key.rotate', { chat })).toMatchObject({ ok: true })
  await borises.untilRow({ returnable: false })
  expect(await borises.command('chat.return', { chat })).toMatchObject({ code: 'key-rotated' })
})

it('lets a returning member write and leave again before the chat list shows the return', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], OPEN)
  const [anna, boris] = all
  const { command } = screenOf(boris, chat)
  await boris.service.leaveChat(chat)
  // Keeps the value the row has after leaving, so that the test can put it back later and make the
  // row lag behind the seat.
  const { participation } = (await boris.db.chats.get(chat))!
  expect(await command('send', { chat, text: 'Hello?' })).toMatchObject(DENIED)

  await command('chat.return', { chat })
  await until(async () => expect(await anna.members(chat)).toHaveLength(2))
  // On a busy device, the chat's row is updated seconds after the seat.
  await boris.db.chats.update(chat, { participation })
  // The row still says he has left, so this succeeds only if the right to post is judged by the
  // seat.
  expect(await command('send', { chat, text: 'I am back' })).toMatchObject({ ok: true })
  await untilAllRead(chat, all, ['I am back'])

  // Makes the row stale again, this time to show that leaving does not mistake it for a departure
  // already done.
  await boris.db.chats.update(chat, { participation })
  await boris.service.leaveChat(chat)
  // Only Anna remains in his own copy, and the last check below waits until her copy agrees.
  expect(await boris.members(chat)).toHaveLength(1)
  expect(await boris.service.evaluateParticipation(chat)).toBe('leaving')
  await until(async () => expect(await anna.members(chat)).toHaveLength(1))
})

it('refuses a return to a chat whose deletion for good was cut short', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], OPEN)
  const [anna, boris] = all
  await boris.service.leaveChat(chat)
  await until(async () => expect(await anna.members(chat)).toHaveLength(1))
  // Reproduces an interrupted purge: the mark is set, but the chat's data is still there. The
  // return must be refused before it logs another `J` event, so the count stays at the two from
  // the original joins.
  await boris.db.chats.update(chat, { isPurged: true })
  expect(await screenOf(boris, chat).command('chat.return', { chat })).toMatchObject({ ok: false })
  // The members would have seen him come to a chat that his device then erases.
  expect(await boris.db.eventsOfTypes(chat, ['J'])).toHaveLength(2)
})

it('erases a chat for somebody who came back, and gave up waiting to be let in', async () => {
  // Created without the open settings, unlike most chats here.
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  const { command } = screenOf(boris, chat)
  await boris.service.leaveChat(chat)
  await rejoin(boris.service, boris.avatar, await invite(anna.service, anna.avatar, chat))
  // He already counts as a member on his own device after rejoining, so he has to leave a second
  // time before the purge can be accepted.
  expect(await boris.service.evaluateParticipation(chat)).toBe('member')
  await boris.service.leaveChat(chat)
  expect(await boris.service.evaluateParticipation(chat)).toBe('leaving')
  expect(await command('chat.purge', { chat })).toMatchObject({ ok: true })
})

// Runs twice, and `%s` puts the value of `knowsGenesis` into the test's name.
it.each([false, true])(
  'admits a guest who joined while the chat was closed, once it is opened (knows the genesis: %s)',
  async (knowsGenesis) => {
    const relay = await testRelay()
    const anna = await ChatClient.named('anna', relay)
    const vera = await ChatClient.named('vera', relay)
    const chat = await anna.create(OPEN)
    // The invitation is made while the chat is still open. Closing it afterwards leaves the guest
    // holding a link she can still act on.
    const link = await invite(anna.service, anna.avatar, chat)
    const { command } = screenOf(anna, chat)
    await command('chat.access', { chat, invite: 'closed' })
    // An empty `bootstrap` withholds the chat's first events from the guest, which gives the case
    // where she does not know the genesis.
    await join(vera.service, vera.avatar, knowsGenesis ? link : { ...link, bootstrap: [] })
    // Her `J` event has reached Anna's log, yet Anna still counts one member. The join is kept
    // without being applied, which is what lets the reopening below admit her without a second
    // attempt.
    await until(async () => expect(await anna.db.eventsOfTypes(chat, ['J'])).toHaveLength(2))
    expect(await anna.members(chat)).toHaveLength(1)

    await command('chat.access', { chat, invite: 'open' })
    await untilJoined(chat, [anna, vera])
  },
)

it('lets only the authors of a private channel post and rotate the key', async () => {
  // Only the type is overridden, so the channel keeps the `basic` encryption of the shared
  // settings.
  const creation = { ...OPEN, chatType: 'channel' } as const
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], creation)
  const [anna, boris] = all
  const [annas, borises] = [screenOf(anna, chat), screenOf(boris, chat)]
  // Waits until Boris's own database shows exactly this role. His next command could otherwise be
  // judged by the previous one.
  async function grant(role: string) {
    await annas.command('member.grant', { chat, did: boris.did, role })
    const seat = () => boris.db.getJoinedIntroduction(chat, '', boris.did)
    await until(async () => expect((await seat())?.roles).toEqual([role]))
  }
  // Used before the promotion and again after the demotion, so a right that outlives the admin
  // role would be noticed.
  async function expectReader() {
    expect(await borises.command('send', { chat, text: 'Me too' })).toMatchObject(DENIED)
    expect(await borises.command('chat.key.rotate', { chat })).toMatchObject(DENIED)
    expect(await borises.command('member.remove', { chat, did: anna.did })).toMatchObject(DENIED)
    // Calls the service directly, past the command layer, to show that rotation is refused there
    // as well.
    await expect(boris.service.rotateChatKey(chat, 'mine')).rejects.toThrow('Нет права')
  }
  await expectReader()
  expect(await borises.command('invite.create', { chat, confirmed: true })).toMatchObject(DENIED)

  await grant('admin')
  await borises.command('send', { chat, text: 'News' })
  await untilAllRead(chat, all, ['News'])
  await grant('member')
  await expectReader()
  // Still version 1, so none of the refused rotations produced a new key.
  expect((await boris.service.keys.chatKeys.getCurrentMetaKey(chat))?.version).toBe(1)
})

it("shows a member's mute to the others, and keeps a public reader's mute and leave to their device", async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], OPEN)
  const [anna, boris] = all
  const member = screenOf(boris, chat)
  await member.command('chat.mute', { chat, until: MUTE_FOREVER })
  await member.untilRow({ mutedUntil: MUTE_FOREVER })
  // Reads Boris's seat from Anna's database. An empty second argument is used throughout these
  // tests.
  const seat = () => anna.db.getJoinedIntroduction(chat, '', boris.did)
  await until(async () => expect((await seat())?.mutedUntil).toBe(MUTE_FOREVER))

  // With encryption `none` the channel is public, and Boris opens it below without joining as a
  // member.
  const news = await anna.create({
    chatType: 'channel',
    encryptionMode: 'none',
    inviteMode: 'open',
  })
  await openInvitation(boris.service, boris.avatar, await invite(anna.service, anna.avatar, news))
  const reader = screenOf(boris, news)
  const post = await anna.say(news, 'Hello')
  await untilAllRead(news, [boris], ['Hello'])
  await reader.command('receipt.send', { chat: news, messages: [post] })
  // Installed after the receipt command, so the recorded calls start with the read position sent
  // next.
  const sending = vi.spyOn(boris.service.wsAdapter, 'sendTransportEnvelopeNoAck')
  await boris.service.sendEphemeralEnvelope(buildReadPositionEnvelope(boris.did, 1), news)
  // The field `e` is base64, so it is decoded before the search. Searching the encoded text would
  // pass even if the event had been sent.
  expect(sending.mock.calls.map(([{ e }]) => atob(e)).join()).not.toContain('"RP"')
  await reader.command('chat.mute', { chat: news, until: MUTE_FOREVER })
  await boris.service.leaveChat(news)
  await reader.untilRow({ mutedUntil: MUTE_FOREVER, returnable: false })
  // One event across all three types, although he has sent a receipt and left. His reading and his
  // departure were therefore not logged.
  expect(await boris.db.eventsOfTypes(news, ['J', 'L', 'RR'])).toHaveLength(1)
})

it('announces a mute that was set before the seat opened, and keeps it over a profile update and an absence', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna'], OPEN)
  const [anna] = all
  const { service, avatar, did, db } = await ChatClient.named('boris', relay)
  await openInvitation(service, avatar, await invite(anna.service, anna.avatar, chat))
  // Boris has opened the chat but has no seat yet, so there is nothing to announce the mute with
  // until `ensureIntroduced` runs.
  await service.muteViaSeat(chat, MUTE_FOREVER)
  await service.ensureIntroduced(avatar, chat)
  // Both facts must hold together: the mute is on the seat that Anna sees, and Boris's chat row no
  // longer carries one of its own.
  await until(async () => {
    expect((await anna.db.getJoinedIntroduction(chat, '', did))?.mutedUntil).toBe(MUTE_FOREVER)
    expect((await db.chats.get(chat))?.mutedUntil).toBeUndefined()
  })

  // A picture is sent as a file first, which makes this update the slower one.
  const update = service.seatAnnouncer().update({ ...avatar, image: btoa('GIF89a') }, chat)
  // The two changes overlap on purpose. If the slower profile update wrote back the seat as it was
  // when it started, the mute would return to `MUTE_FOREVER` instead of staying at 0.
  await Promise.all([update, service.muteViaSeat(chat, 0)])
  const muted = async () => (await db.getJoinedIntroduction(chat, '', did))?.mutedUntil
  expect(await muted()).toBe(0)

  // Muted again before leaving, so the value after the rejoin can only come from the earlier seat.
  await service.muteViaSeat(chat, MUTE_FOREVER)
  await service.leaveChat(chat)
  await rejoin(service, avatar, await invite(anna.service, anna.avatar, chat))
  expect(await muted()).toBe(MUTE_FOREVER)
})

it('announces a name that was changed while the join was still pending', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna'], OPEN)
  const [anna] = all
  const boris = await ChatClient.named('boris', relay)
  const names = async () => (await anna.members(chat)).map(({ name }) => name)
  const link = await invite(anna.service, anna.avatar, chat)
  // While Anna's connection is paused she cannot answer, and without the `bootstrap` events Boris
  // cannot complete the join alone. This keeps the join pending for as long as the test needs.
  relay.client('anna').pause()
  await join(boris.service, boris.avatar, { ...link, bootstrap: [] })
  const deps = { db: boris.db, seats: boris.service.seatAnnouncer() }
  await updateAvatar(deps, boris.avatar.id, { name: 'Boris Lee' })
  // Confirms that the rename really happened before he was a member. Otherwise the test would pass
  // through the ordinary update of an existing seat.
  expect(await boris.members(chat)).toEqual([])
  relay.client('anna').resume()
  await until(async () => expect(await names()).toContain('Boris Lee'))
})

it('clears the notice of a failed key rotation when a manual rotation succeeds', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], OPEN)
  const [anna, boris] = all
  const { command } = screenOf(anna, chat)
  const { keyRotationStateOf } = anna.service.state.keyRotations
  const preparing = vi.spyOn(anna.service.keys.chatKeys, 'prepareEpoch')
  // Every attempt to prepare a new key now fails, so the removal below goes through while the
  // rotation it calls for stays `due`.
  preparing.mockRejectedValue(new Error('No randomness'))
  await command('member.remove', { chat, did: boris.did })
  expect(keyRotationStateOf(chat)).toMatchObject({ state: 'due' })
  // Brings back the real method, without which the manual rotation would fail in the same way.
  preparing.mockRestore()
  expect(await command('chat.key.rotate', { chat })).toMatchObject({ ok: true })
  expect(keyRotationStateOf(chat)).toBeUndefined()
})

it('reports a rename that was not logged and a rotation that was skipped as failures', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create(OPEN)
  const { command } = screenOf(anna, chat)
  // Deletes the stored keys, and the next line drops the cached ones. With the cache left in
  // place, the commands could still find a key and succeed.
  await anna.db.chatKeys.where({ chatId: chat }).delete()
  anna.service.keys.chatKeys.invalidateChat(chat)
  expect(await command('chat.key.rotate', { chat })).toMatchObject({ ok: false })
  expect(await command('chat.meta', { chat, title: 'Coffee' })).toMatchObject({ ok: false })
  // The row must keep its old name, since a title that was never logged would differ from what the
  // other members see.
  expect((await anna.db.chats.get(chat))?.name).toBe('Tea')
})

it('stores a retention rule, keeps it when a conflicting one is refused, and clears it', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create(OPEN)
  const { command, untilRow } = screenOf(anna, chat)
  await command('chat.retention', { chat, horizonDays: 30 })
  // Keeping messages for 365 days contradicts a horizon of 30, so the whole command is refused and
  // the stored rule must stay as it was.
  const conflict = await command('chat.retention', { chat, days: 365, horizonDays: 30 })
  expect(conflict).toMatchObject({ code: 'rule-conflict' })
  await untilRow({ retention: { horizonDays: 30 } })
  await command('chat.retention', { chat, clear: true })
  // Demands that the property is absent, so a leftover empty rule would fail too.
  expect(await anna.db.chats.get(chat)).not.toHaveProperty('retention')
})

/**
 * Both rules reach further back than 30 days: one has no limit, the other allows 90.
 */
const MORE_HISTORY = [{ clear: true }, { horizonDays: 90 }]
it.each(MORE_HISTORY)('brings back what a rule of 30 days has erased: %o', async (rule) => {
  // 30 * 86_400_000 is 2_592_000_000 ms, so the mark lies 30 days before now.
  const refetchedUntilMs = Date.now() - 30 * 86_400_000
  const anna = await ChatClient.named('anna')
  const chat = await anna.create(OPEN)
  const { command } = screenOf(anna, chat)
  // Pretends that an earlier rule has erased up to this moment, without waiting for a real
  // erasure.
  await anna.db.chats.update(chat, { retentionErasedUntilMs: refetchedUntilMs })
  const rows = () => anna.db.messagesView.where({ chatId: chat }).primaryKeys()
  const before = await rows()
  // Empties only the view and leaves the raw events, from which the same rows have to reappear.
  await anna.db.messagesView.clear()
  const request = vi.spyOn(anna.service.sync!, 'requestSync')
  await command('chat.retention', { chat, ...rule })
  await until(async () => expect(await rows()).toEqual(before))
  expect(request).toHaveBeenCalledExactlyOnceWith(chat)
  // The old erasure mark must come back as `refetchedUntilMs`, next to the note that history is
  // lacking.
  expect(await anna.db.chats.get(chat)).toMatchObject({ lacksHistory: true, refetchedUntilMs })
})

it('erases nothing under a retention rule that has been replaced by the time the timeline is restored', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create(OPEN)
  const { command } = screenOf(anna, chat)
  await anna.db.chats.update(chat, { retentionErasedUntilMs: Date.now() - 30 * 86_400_000 })
  // Holds the restoration back until the test releases it, which leaves time to replace the rule
  // in between.
  const restored = new ValueLatch<undefined>()
  vi.spyOn(anna.service.seatWaits, 'applyLog').mockReturnValue(restored.when())
  // Going from 30 to 90 days starts a restoration, which now hangs on the latch. The next command
  // clears the rule before it can finish.
  await command('chat.retention', { chat, horizonDays: 90 })
  await command('chat.retention', { chat, clear: true })
  // Dates every message to 1970, so the outdated 90-day rule would erase them all if it were still
  // applied.
  await anna.db.messagesView.where({ chatId: chat }).modify({ createdAt: new Date(0) })
  const before = await anna.db.messagesView.count()
  restored.set(undefined)
  // Nothing signals that an erasure did not happen, so the test allows 100 ms for one to start and
  // then waits for any running one.
  await sleep(100)
  await whenErased(anna.db, chat)
  expect(await anna.db.messagesView.count()).toBe(before)
})

it('asks for what was erased also if the retention rule ends while it still erases', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create(OPEN)
  const { command } = screenOf(anna, chat)
  // Makes the messages far older than 30 days, so the rule set below has something to erase.
  await anna.db.messagesView.where({ chatId: chat }).modify({ createdAt: new Date(0) })
  const request = vi.spyOn(anna.service.sync!, 'requestSync')
  await command('chat.retention', { chat, horizonDays: 30 })
  // Follows without waiting for the erasure. The request must still go out, and only once, even
  // though the erasure may not have recorded its result yet.
  await command('chat.retention', { chat, clear: true })
  expect(request).toHaveBeenCalledExactlyOnceWith(chat)
  expect(await anna.db.chats.get(chat)).toMatchObject({ lacksHistory: true })
})

it('finds nothing to repair in a chat of this version, also after a hot key rotation', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create(OPEN)
  await anna.rotateHotKey()
  const before = await loggedCount(anna, chat)
  // The expected report when one chat was inspected and needed nothing. The unknown id passed
  // below does not raise `inspected` to 2.
  const clean = { inspected: 1, declared: 0, reissued: 0, awaitingCreator: 0, failed: [] }
  expect(await anna.service.reissueJoinProof([chat, 'dev:unknown'])).toMatchObject(clean)
  // The log has not grown, so the inspection itself wrote no events.
  expect(await loggedCount(anna, chat)).toBe(before)

  // With `skipSound`, a chat already found in order is passed over and the call gives undefined.
  // After another hot key rotation the same call inspects it again.
  const startAudit = () => anna.service.reissueJoinProof([chat], { skipSound: true })
  expect(await startAudit()).toBeUndefined()
  await anna.rotateHotKey()
  expect(await startAudit()).toMatchObject(clean)
})
