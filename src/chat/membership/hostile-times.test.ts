/*
 * Sends clients events whose time `ts` or clock offset `o` is false, or which arrive late or in
 * the wrong order, and checks who is a member and which messages count afterwards. The tests seal
 * events by hand and use `inject` to give them to chosen clients, while `withhold` keeps relay
 * traffic from a client so that the test controls what it knows. Throughout, an event's corrected
 * time is `ts - o`: a positive offset moves it back, a negative one forward. Ordinary changes
 * travel through the relay, so `until` waits for them.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import {
  chatWithHostile,
  HostileMember,
  inject,
  loggedEnvelope,
  withhold,
} from '@test/support/chat/hostile'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { opaqueId } from '@/protocol/encoding'
import * as build from '@/protocol/events/builders'
import { bindEnvelope } from '@/protocol/events/envelope'
import { nowMicroseconds } from '@/protocol/time'
import type { ProtocolEvent } from '@/protocol/types'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { toReceivedEventRow } from '../receive/event-log'

/**
 * Microseconds, the unit of both `ts` and `o`.
 */
const MINUTE = 60_000_000
const HOUR = 60 * MINUTE
const YEAR = 365 * 24 * HOUR

const texts = async (client: ChatClient, chat: string) =>
  (await client.messages(chat)).map(({ text }) => text)
const dids = async (client: ChatClient, chat: string) =>
  (await client.members(chat)).map(({ did }) => did)
const seatOf = async ({ db }: ChatClient, avatarDid: string) =>
  db.chatIntroductions.where({ avatarDid }).first()

/** Builds a join event that proves the member's key. */
async function joinOf({ did, avatar, service }: ChatClient, name: string) {
  const { hotKeys, coldKeys } = service.keys
  const key = (await hotKeys.publicKey(avatar.id))!
  const didProof = await coldKeys.proveOwnership(avatar.id, did, key)
  return build.buildJoinEnvelope(did, key, name, { didProof })
}

describe('a removed member who dates events inside her stay', () => {
  // Removes Mallory and returns a `ts` taken while she was still a member. Events sealed with it
  // later claim to date from her stay, between 'Before' and 'Goodbye'.
  async function afterRemoval(role?: string) {
    const scene = await chatWithHostile()
    const { relay, chat, anna, boris, mallory } = scene
    // Only Boris receives the grant, as he is the one who judges her deletions.
    if (role) {
      const grant = build.buildInviteEnvelope(anna.did, mallory.did, { role })
      await inject(boris, await new HostileMember(anna, chat).seal(grant))
    }
    const earlier = await anna.say(chat, 'Before')
    await until(async () => expect(await texts(boris, chat)).toEqual(['Before']))
    const ts = nowMicroseconds()
    await anna.say(chat, 'Goodbye')
    // This has to precede the removal, or her device would learn of it from the relay and act on
    // it.
    withhold(relay, 'mallory')
    await anna.service.removeParticipant(chat, mallory.did)
    // Both effects must have reached Boris, the shorter member list and the new key epoch.
    // Otherwise an injected event could be judged before the removal was complete.
    await until(async () => {
      expect(await dids(boris, chat)).toHaveLength(2)
      expect((await boris.db.chats.get(chat))!.keyEpochAt).toBeDefined()
    })
    return { ...scene, earlier, ts }
  }

  it('cannot use the clock offset to place a message after her removal', async () => {
    const { chat, boris, mallory, ts } = await afterRemoval()
    const say = (text: string, o: number) =>
      mallory.seal({ ...build.buildMessageEnvelope(mallory.did, text), o }, { ts })
    // With the same `ts`, the offsets put 'Newest' an hour after it, past the removal, and
    // 'Oldest' an hour before it, when the chat did not exist yet. 'Late' stays inside her stay
    // and is therefore kept, although it arrives after the removal.
    await inject(boris, await say('Newest', -HOUR), await say('Oldest', HOUR), await say('Late', 0))
    expect((await texts(boris, chat)).sort()).toEqual(['Before', 'Goodbye', 'Late'])
  })

  it.each(['before', 'after'])(
    'cannot, as an admin, delete a later message that arrives %s the deletion',
    async (order) => {
      const { relay, chat, anna, boris, mallory, earlier, ts } = await afterRemoval('admin')
      // Boris must not get 'After' from the relay, or it would always arrive before the deletion.
      withhold(relay, 'boris')
      const later = await anna.say(chat, 'After')
      // The deletion is dated before the message 'After' was written, which is what gives it away
      // whichever of the two arrives first.
      const deletionOf = (id: string) =>
        mallory.seal(build.buildDeleteEnvelope(mallory.did, id), { ts })
      const both = [await loggedEnvelope(anna, later), await deletionOf(later)]
      // The deletion of 'Before' is the control. It succeeds, which shows that her role as admin
      // was honoured and that the other deletion fails because of its target's date.
      await inject(
        boris,
        ...(order === 'before' ? both : both.reverse()),
        await deletionOf(earlier),
      )

      const rows = await boris.db.messagesView.bulkGet([earlier, later])
      expect(rows.map((row) => row!.isDeleted)).toEqual([true, false])
    },
  )

  it('cannot add a key change to the timeline through a history response', async () => {
    const { chat, boris, mallory } = await afterRemoval()
    // Her device has not heard of the removal, so it still logs a key change for this chat.
    await mallory.client.rotateHotKey()
    const rows = await mallory.client.db.eventsOfTypes(chat, ['K'])
    // This takes the path of synced history instead of `inject`. The event may enter the raw log,
    // but must not get a row in the message view.
    await boris.service.handleSyncedEvents(chat, await boris.db.logRawEventsIfAbsent(rows))
    expect(await boris.db.messagesView.get(rows[0]!.id)).toBeUndefined()
  })

  it('cannot appear to be typing', async () => {
    const { boris, mallory, ts } = await afterRemoval()
    const showing = vi.spyOn(boris.service.state.activityService, 'handleIncoming')
    // A typing signal is about the present, so a date inside her stay must not help it. The spy
    // still calls the real method, and `inject` is awaited before the check.
    await inject(boris, await mallory.seal({ T: 'TY', S: mallory.did, act: 'typing' }, { ts }))
    expect(showing).not.toHaveBeenCalled()
  })

  it('cannot rename her closed seat', async () => {
    const { boris, mallory, ts } = await afterRemoval()
    // The join has a valid key proof and a date inside her stay, so neither of these can be the
    // reason for ignoring it. The seat has to keep its old name and stay closed.
    await inject(boris, await mallory.seal(await joinOf(mallory.client, 'anna'), { ts }))
    expect(await seatOf(boris, mallory.did)).toMatchObject({
      avatarName: 'mallory',
      isActive: false,
    })
  })
})

it('does not let a member unseat her guests by backdating her exit', async () => {
  const { relay, chat, boris, mallory } = await chatWithHostile()
  // Taken before the guest is admitted. An exit with this date claims that Mallory had already
  // left when she invited the guest.
  const ts = nowMicroseconds()
  const guest = await ChatClient.named('guest', relay)
  await mallory.client.admit(guest, chat)
  await until(async () => expect(await dids(boris, chat)).toContain(guest.did))
  await boris.db.chats.update(chat, { lacksHistory: true })
  await inject(boris, await mallory.seal(build.buildLeaveEnvelope(mallory.did), { ts }))
  // The exit still counts for Mallory herself; just its effect on the guest is refused.
  expect(await dids(boris, chat)).not.toContain(mallory.did)
  expect(await dids(boris, chat)).toContain(guest.did)
})

describe('membership events dated in the future', () => {
  // Creates an outsider who holds the chat's keys and can therefore seal events for it. She is not
  // put on the scene's relay, so her events reach the others through `inject`.
  const friendOf = async (scene: Awaited<ReturnType<typeof chatWithHostile>>) => {
    const friend = await ChatClient.named('friend')
    const { chat, anna } = scene
    const keys = await anna.service.keys.chatKeys.exportDualKeys(chat, {
      purpose: 'invite',
      confirmed: true,
    })
    await friend.service.keys.chatKeys.importDualKeys(chat, keys!.metaKey, keys!.contentKey)
    return new HostileMember(friend, chat)
  }

  // In the first three cases the offset cancels the shift, so the corrected time is about now. The
  // last case has no offset and really claims to be five minutes ahead.
  it.each([
    ['next year, with an offset that explains it', YEAR, YEAR],
    ['two hours ahead, as by a fast clock', 2 * HOUR, 2 * HOUR],
    ['two hours back, as by a slow clock', -2 * HOUR, -2 * HOUR],
    ['five minutes ahead', 5 * MINUTE, 0],
  ])('do not prevent the removal of a guest invited %s', async (_, ahead, o) => {
    const scene = await chatWithHostile()
    const { chat, anna, boris, mallory } = scene
    const friend = await friendOf(scene)
    // A function, so that each event reads the clock when it is sealed and the invite, the join
    // and the message keep their order.
    const dated = () => ({ ts: nowMicroseconds() + ahead })
    const events = [
      await mallory.seal({ ...build.buildInviteEnvelope(mallory.did, friend.did), o }, dated()),
      await friend.seal({ ...(await joinOf(friend.client, 'friend')), o }, dated()),
      await friend.seal({ ...build.buildMessageEnvelope(friend.did, 'Hello'), o }, dated()),
    ]
    await inject(anna, ...events)
    // Boris gets the first two events but not the message, which he is to receive only after the
    // removal.
    await inject(boris, ...events.slice(0, 2))
    expect(await dids(anna, chat)).toContain(friend.did)

    // The removal carries an ordinary time. Compared by bare `ts`, it would lose against an invite
    // and a join that are dated up to a year later.
    await anna.service.removeParticipant(chat, friend.did)
    expect(await dids(anna, chat)).not.toContain(friend.did)
    await until(async () => expect(await dids(boris, chat)).not.toContain(friend.did))
    for (const { db } of [anna, boris])
      await until(async () => expect((await db.chats.get(chat))!.keyRotationDebt).toBeUndefined())
    // What she wrote as a member stays valid for those who receive it only now.
    await inject(boris, events[2]!)
    // With an offset, the corrected time of the message lies before the removal, so Boris has to
    // accept it. Without one it lies five minutes ahead, and the test leaves the outcome open.
    if (o) expect(await texts(boris, chat)).toEqual(['Hello'])
  })

  it('do not keep out a member who is removed and then invited again', async () => {
    const scene = await chatWithHostile()
    const { chat, anna, boris, mallory } = scene
    const friend = await friendOf(scene)
    // Both the removal and the second invite happen within these five minutes. By date alone they
    // would precede the first invite and the join, and neither would take effect.
    const ts = nowMicroseconds() + 5 * MINUTE
    const events = [
      await mallory.seal(build.buildInviteEnvelope(mallory.did, friend.did), { ts }),
      await friend.seal(await joinOf(friend.client, 'friend'), { ts }),
    ]
    for (const each of [anna, boris]) await inject(each, ...events)
    // The removal must be visible on both devices before the new invite is sent. Otherwise the
    // last check could pass on the membership from the first invite.
    await anna.service.removeParticipant(chat, friend.did)
    for (const each of [anna, boris])
      await until(async () => expect(await dids(each, chat)).not.toContain(friend.did))
    await anna.service.announceInvitee(chat, { inviteeDid: friend.did })
    for (const each of [anna, boris])
      await until(async () => expect(await dids(each, chat)).toContain(friend.did))
  })

  it('do not keep out a member who has left and comes back', async () => {
    const { chat, anna, mallory } = await chatWithHostile()
    const ts = nowMicroseconds() + 5 * MINUTE
    const leave = await mallory.seal(build.buildLeaveEnvelope(mallory.did), { ts })
    // Her own device gets the exit too, since she did not leave through it and has to learn that
    // she is out.
    for (const each of [anna, mallory.client]) await inject(each, leave)
    expect(await dids(anna, chat)).not.toContain(mallory.did)
    // She sends no join as long as her device counts her as a member.
    await until(async () => expect(await dids(mallory.client, chat)).not.toContain(mallory.did))
    // The return happens now, while the exit is dated five minutes ahead, so it must not be
    // discarded as older than the exit.
    await anna.admit(mallory.client, chat)
    await until(async () => expect(await dids(anna, chat)).toContain(mallory.did))
  })

  it('do not let a removed member keep writing by dating her join after the removal', async () => {
    const scene = await chatWithHostile()
    const { chat, anna, mallory } = scene
    const friend = await friendOf(scene)
    // The join is dated after the removal that follows. If the dates decided, she would look like
    // somebody who came back after being removed.
    const ts = nowMicroseconds() + 5 * MINUTE
    await inject(
      anna,
      await mallory.seal(build.buildInviteEnvelope(mallory.did, friend.did)),
      await friend.seal(await joinOf(friend.client, 'friend'), { ts }),
    )
    await anna.service.removeParticipant(chat, friend.did)
    const message = build.buildMessageEnvelope(friend.did, 'Still here')
    // A year past the join, so the message lies after both the join and the removal. It would
    // count if the join were taken to outlast the removal.
    await inject(anna, await friend.seal(message, { ts: ts + YEAR }))
    expect(await texts(anna, chat)).toEqual([])
  })

  // Two ways to the same corrected time: `ts` itself is a year ahead, or an offset of minus a year
  // is subtracted from a correct `ts`.
  it.each([
    ['time', YEAR, 0],
    ['offset', 0, -YEAR],
  ])('wait if their %s puts them a year ahead', async (_, ahead, o) => {
    const { chat, anna, mallory } = await chatWithHostile()
    const members = await dids(anna, chat)
    const ts = nowMicroseconds() + ahead
    await inject(
      anna,
      await mallory.seal({ ...build.buildInviteEnvelope(mallory.did, 'did:friend'), o }, { ts }),
      await mallory.seal({ ...build.buildLeaveEnvelope(mallory.did), o }, { ts }),
    )
    // Neither the invite nor the exit has any effect yet, so the list is exactly as before.
    expect(await dids(anna, chat)).toEqual(members)
    // The waiting exit must not get in the way of a real removal.
    await anna.service.removeParticipant(chat, mallory.did)
    expect(await dids(anna, chat)).not.toContain(mallory.did)
  })

  it('are judged once their time comes', async () => {
    const { chat, anna, mallory } = await chatWithHostile()
    // Events five minutes ahead take effect at once in the tests above. This exit has to take
    // effect while `until` polls, so what is waited for here is the last half second, not the
    // whole ten minutes.
    const ts = nowMicroseconds() + 10 * MINUTE + 500_000
    await inject(anna, await mallory.seal(build.buildLeaveEnvelope(mallory.did), { ts }))
    await until(async () => expect(await dids(anna, chat)).not.toContain(mallory.did))
  })
})

it('replaces a hot key that a device with a fast clock has announced', async () => {
  const { chat, anna, boris, mallory } = await chatWithHostile()
  const { client } = mallory
  // The offset explains the two hours, so the corrected time of the announcement is about now.
  const announcement = { ...(await joinOf(client, 'mallory')), o: 2 * HOUR }
  const fast = await mallory.seal(announcement, { ts: nowMicroseconds() + 2 * HOUR })
  for (const each of [anna, boris, client]) await inject(each, fast)
  const earlier = (await seatOf(anna, mallory.did))!.hotPublicKey
  // The change carries an ordinary `ts`, two hours less than that of the announcement. It can
  // prevail only if the corrected times are compared.
  await client.rotateHotKey()
  const hotPublicKey = await client.service.keys.hotKeys.publicKey(client.avatar.id)
  // Without a new key, the checks below would pass with the old one.
  expect(hotPublicKey).not.toBe(earlier)
  for (const each of [client, anna, boris])
    await until(async () => expect(await seatOf(each, mallory.did)).toMatchObject({ hotPublicKey }))
  // Anna shows the message only if she accepts the new key as Mallory's, so this tests the key in
  // use and not just the stored seat.
  await client.say(chat, 'Still me')
  await until(async () => expect(await texts(anna, chat)).toEqual(['Still me']))
})

it('does not let a hot key come back after its holder has replaced it', async () => {
  const { relay, chat, anna, boris, mallory } = await chatWithHostile()
  const { client } = mallory
  const { hotKeys } = client.service.keys
  // The handle on the old key is taken before the rotation, so that the key can still sign
  // afterwards. The join below is also built beforehand and therefore names the old key.
  const stolen = hotKeys.forPublicKey!((await hotKeys.publicKey(client.avatar.id))!)
  const join = await joinOf(client, 'mallory')
  // Boris is cut off so that the new announcement of the old key can reach him before the change
  // that replaced it.
  const release = withhold(relay, 'boris')
  await client.rotateHotKey()
  const hotPublicKey = await hotKeys.publicKey(client.avatar.id)
  await until(async () => expect(await seatOf(anna, client.did)).toMatchObject({ hotPublicKey }))

  const [id, ts] = [opaqueId(), nowMicroseconds()]
  // The signature must cover the chat, the id and the time, so the join is bound first and then
  // sealed with the same `id` and `ts`. `sealUnsigned` is used because the signature comes from
  // the old key.
  const bound = bindEnvelope(join, { chatId: chat, id, ts })
  const sig = await stolen.signMetadata(client.avatar.id, bound)
  const announcement = await mallory.sealUnsigned({ ...bound, sig }, id, ts)
  const change = (await anna.db.eventsOfTypes(chat, ['K']))[0]!
  // Anna already knows of the change when the old key is announced again, while Boris learns of it
  // afterwards. Both must end up with the new key, so arrival order cannot decide.
  await inject(anna, announcement)
  await inject(boris, announcement, await loggedEnvelope(anna, change.id))
  release()
  for (const each of [anna, boris])
    expect(await seatOf(each, client.did)).toMatchObject({ hotPublicKey })
})

it('removes a member everywhere although the remover dates it before her join', async () => {
  const { chat, anna, boris, mallory } = await chatWithHostile()
  // An offset that is too large makes Anna's events as early as a slow clock would.
  const offset = vi.spyOn(clockOffsets, 'offsetFor').mockReturnValue(2 * HOUR)
  // `clockOffsets` is shared by the tests in this module, so a mock left in place would shift the
  // events of later ones. The hook also runs if an expectation fails.
  onTestFinished(() => offset.mockRestore())
  await anna.service.removeParticipant(chat, mallory.did)
  for (const each of [anna, boris])
    await until(async () => expect(await dids(each, chat)).not.toContain(mallory.did))
})

it('keeps a message that the remover has seen, although his clock puts it in the future', async () => {
  const { chat, anna, boris, mallory } = await chatWithHostile()
  // Anna has the message before the offset is mocked, so it is certain that she saw it before she
  // removes Mallory.
  await inject(anna, await mallory.seal(build.buildMessageEnvelope(mallory.did, 'Last word')))
  // An offset of one second makes Anna's corrected time lag by a second. The message she has just
  // received then seems to be written after the removal. Both methods are mocked so that they
  // agree on the offset.
  for (const name of ['offsetFor', 'peek'] as const) {
    const offset = vi.spyOn(clockOffsets, name).mockReturnValue(1_000_000)
    onTestFinished(() => offset.mockRestore())
  }
  await anna.service.removeParticipant(chat, mallory.did)
  expect(await texts(anna, chat)).toEqual(['Last word'])
  await until(async () => expect(await dids(boris, chat)).not.toContain(mallory.did))
  // Boris receives the message only after applying the removal. Its date alone would speak against
  // it, yet he has to show it as Anna does.
  await inject(boris, await loggedEnvelope(anna, (await anna.messages(chat))[0]!.id))
  await until(async () => expect(await texts(boris, chat)).toEqual(['Last word']))
})

it('takes back a message that a member placed after her removal by its offset', async () => {
  const { chat, anna, mallory } = await chatWithHostile()
  // With a `ts` an hour ago and an offset of minus a year, the corrected time is almost a year
  // ahead. The plain `ts` would still place the message before the removal, so the offset has to
  // be taken into account.
  const message = { ...build.buildMessageEnvelope(mallory.did, 'Last word'), o: -YEAR }
  await inject(anna, await mallory.seal(message, { ts: nowMicroseconds() - HOUR }))
  await anna.service.removeParticipant(chat, mallory.did)
  // The message reached Anna before the removal, as in the previous test, but this time it must
  // disappear from her list.
  expect(await texts(anna, chat)).toEqual([])
})

describe('membership events that arrive out of order', () => {
  it('show a member’s newest profile, and the next one even after a fast clock', async () => {
    const { chat, anna, boris, mallory } = await chatWithHostile()
    const { client } = mallory
    const profile = async (name: string, ahead: number) => {
      // Both the name and the image change, so the checks would notice a seat that mixes two
      // profiles.
      const join = { ...(await joinOf(client, name)), imf: `${name}.png` }
      return mallory.seal(join, { ts: nowMicroseconds() + ahead })
    }
    const [older, newer] = [await profile('Molly', 0), await profile('Mal', 5 * MINUTE)]
    // The two devices receive the profiles in opposite orders and must agree on 'Mal', the one
    // with the later date.
    await inject(anna, older, newer)
    await inject(boris, newer, older)
    await inject(client, newer, older)
    for (const each of [anna, boris])
      expect(await seatOf(each, mallory.did)).toMatchObject({
        avatarName: 'Mal',
        avatarImageFile: 'Mal.png',
      })

    // Only a device that knows of the change with the fast clock can date the next one after it.
    await until(async () =>
      expect(await seatOf(client, mallory.did)).toMatchObject({ avatarName: 'Mal' }),
    )
    // This update is made within five minutes of 'Mal', whose date still lies ahead. It wins only
    // if it is dated after that profile instead of by the clock.
    await client.service.seatAnnouncer().update({ ...client.avatar, name: 'Mary' }, chat)
    for (const each of [anna, boris])
      await until(async () =>
        expect(await seatOf(each, mallory.did)).toMatchObject({ avatarName: 'Mary' }),
      )
  })

  /** Seals an event as a member whose clock is two hours slow would. */
  const sealSlow = (member: HostileMember, event: ProtocolEvent) =>
    member.seal({ ...event, o: -2 * HOUR }, { ts: nowMicroseconds() - 2 * HOUR })

  it('end with the second removal of a member, although the remover’s clock is slow', async () => {
    const { chat, anna, boris, mallory } = await chatWithHostile()
    const remover = new HostileMember(anna, chat)
    const removal = { T: 'R', S: anna.did, p: mallory.did }
    const events = []
    // A removal, a new invite and a second removal, in the order in which they were made. Their
    // offsets cancel the slow clock, so the corrected times are about now.
    for (const event of [removal, build.buildInviteEnvelope(anna.did, mallory.did), removal]) {
      events.push(await sealSlow(remover, event))
      // The pause gives the three events distinct, rising times, even if the clock only counts
      // whole milliseconds.
      await sleep(2)
    }
    // The invite arrives last, although it was made between the removals. It must not seat Mallory
    // again, because the second removal is later.
    await inject(boris, events[0]!, events[2]!, events[1]!)
    await until(async () => expect(await dids(boris, chat)).not.toContain(mallory.did))
  })

  it.each([
    ['before', true],
    ['after', false],
  ])('seat a guest invited %s her inviter left: %s', async (order, isSeated) => {
    const { chat, anna, mallory } = await chatWithHostile({ inviteMode: 'closed' })
    // The time is read before the exit is sealed, so the first invite predates the exit. The
    // second one is dated a minute later, when Mallory had no seat left to invite from.
    const ts = nowMicroseconds() + (order === 'before' ? 0 : MINUTE)
    await inject(anna, await mallory.seal(build.buildLeaveEnvelope(mallory.did)))
    const invite = await mallory.seal(build.buildInviteEnvelope(mallory.did, 'did:friend'), { ts })
    // The invite arrives as part of synced history, after Anna has applied the exit. No client
    // stands behind the guest's DID, so it is the invite alone that can seat it.
    const rows = await anna.db.logRawEventsIfAbsent([toReceivedEventRow(invite, { T: 'I', S: '' })])
    await anna.service.handleSyncedEvents(chat, rows)
    expect((await dids(anna, chat)).includes('did:friend')).toBe(isSeated)
  })
})
