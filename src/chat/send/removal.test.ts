/*
 * Plays through removals among simulated clients and checks their consequences: which keys are
 * issued, who can still read, what counts as sent and how somebody gets back in. The usual course
 * is to found a chat, cut a client's line so that events cross, and reconnect it. What other
 * clients learn arrives later, so it is awaited with `until`; a bare `expect` states what must
 * hold at that moment. The order of the steps matters, because whether an event is accepted
 * depends on whether it was written before or after the removal.
 */
import { expect, it, vi } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { sleep } from '@/base/sleep'
import type { RawEventRow } from '@/storage/schema'
import { createChatEngine } from '@/stores/chat/create-chat-engine'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilAllRead, untilJoined, untilQuiet } from '@test/support/chat/group'
import { invite, join, openInvitation, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { Writer } from '@test/support/chat/writer'
import { until } from '@test/support/until'
import { connectRestoredChat } from '../devices/chat-list-sync'
import { storedEventOf } from '../membership/membership-storage'
import { readOwnStanding } from '../membership/read-own-standing'
import { reviewChatKeys } from '../rotation/review-chat-keys'
import { isRecipient } from '../rotation/withheld-epochs'

/** Creates the named clients as members of one chat, founded by the first. */
async function people(names: string[], creation: Parameters<ChatClient['create']>[0] = {}) {
  const relay = await testRelay()
  relay.set({ replayMs: 60_000 })
  const all = await Promise.all(names.map((name) => ChatClient.named(name, relay)))
  // The first name founds the chat and admits the others one after another, so the tests can rely
  // on the founder's rights.
  const [founder, ...guests] = all as [ChatClient, ...ChatClient[]]
  const chat = await founder.create(creation)
  for (const guest of guests) await founder.admit(guest, chat)
  // Waits until each client knows all members. Otherwise a test could remove somebody whom another
  // client has not heard of yet, and would check a different case.
  for (const client of all)
    await until(async () => expect(await client.members(chat)).toHaveLength(all.length))
  return { relay, chat, people: all }
}

it.each(['basic', 'enhanced'] as const)(
  'rotates the key after each of two concurrent removals, and locks both members out (%s)',
  async (encryptionMode) => {
    const names = ['anna', 'boris', 'vera', 'gleb']
    const { chat, people: all } = await people(names, { encryptionMode, inviteMode: 'open' })
    const [anna, boris, vera, gleb] = all as [ChatClient, ChatClient, ChatClient, ChatClient]
    // Both removals start on the same device before either has finished, so each has to wait for
    // the key rotation of the other.
    await Promise.all([vera, gleb].map(({ did }) => anna.service.removeParticipant(chat, did)))
    const { keyRotationDebt, keyEpochAt } = (await anna.db.chats.get(chat))!
    // `toEqual` ignores keys that are undefined, so this also demands that no rotation is still
    // owed.
    expect({ keyRotationDebt, isRotated: keyEpochAt! > 0 }).toEqual({ isRotated: true })
    expect(await anna.members(chat)).toHaveLength(2)
    const log = await anna.db.eventsOfTypes(chat, ['R', 'CK'])
    const codes = log.sort((a, b) => a.timestamp - b.timestamp).map((row) => row.envelopeType)
    // Each removal is followed by its own key. With the order R, R, CK, CK the first key would be
    // issued while the second removal is already in the log.
    expect(codes).toEqual(['R', 'CK', 'R', 'CK'])

    await anna.say(chat, 'Among us')
    await until(async () => expect(await boris.messages(chat)).toHaveLength(1))
    await boris.say(chat, 'Yes')
    await until(async () => expect(await anna.messages(chat)).toHaveLength(2))
    // Vera's own device still shows what she writes, which is why this text is filtered out below.
    // It must not reach the others.
    await vera.say(chat, 'Hello?')
    for (const removed of [vera, gleb]) {
      const shown = await removed.messages(chat)
      expect(shown.map(({ text }) => text).filter((text) => text !== 'Hello?')).toEqual([])
    }
    // The count has not grown: Vera's message was not shown to the remaining members.
    expect(await boris.messages(chat)).toHaveLength(2)
  },
)

it('locks out both members if two others have each removed one while apart', async () => {
  const names = ['anna', 'boris', 'vera']
  const creation = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { relay, chat, people: all } = await people(names, creation)
  const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
  const gleb = await ChatClient.named('gleb', relay)
  await boris.admit(gleb, chat)
  for (const client of [...all, gleb])
    await until(async () => expect(await client.members(chat)).toHaveLength(4))

  const line = relay.client('boris')
  // An infinite outage keeps Boris offline until `cut` is called again without arguments, which
  // lets him reconnect.
  line.cut({ outMs: Infinity })
  // The removals have to wait until Boris's client has noticed the outage. Otherwise his own
  // removal could still go out, and the two would not cross.
  await until(() => expect(boris.service.wsAdapter.isConnected()).toBe(false))
  await anna.service.removeParticipant(chat, vera.did)
  await boris.service.removeParticipant(chat, gleb.did)
  line.cut()
  // Each of the two keys was issued for one of the removed members, so a third has to follow.
  await until(async () => {
    for (const { db, service } of [anna, boris]) {
      const { chatKeys } = service.keys
      const current = await chatKeys.getCurrentMetaKey(chat)
      // Only the issue of the current key counts. Older keys may well have gone to Vera or Gleb,
      // so for them the inner loop runs over an empty list.
      for (const { id, envelope } of await db.eventsOfTypes(chat, ['CK'])) {
        const issue = (await storedEventOf(chat, envelope, chatKeys))!
        for (const { did, avatar } of issue.nv === current?.version ? [vera, gleb] : [])
          expect(isRecipient(did, issue, id), avatar.name).toBe(false)
      }
    }
  })

  // A message in each direction shows that Anna and Boris have settled on the same key after their
  // separate rotations.
  await anna.say(chat, 'Among us')
  await until(async () => expect(await boris.messages(chat)).toHaveLength(1))
  await boris.say(chat, 'Yes')
  await until(async () => expect(await anna.messages(chat)).toHaveLength(2))
  // The messages were sent under the third key, which neither of the removed members was given.
  for (const removed of [vera, gleb]) expect(await removed.messages(chat)).toEqual([])
})

it('tells once of a member whom another device removes while this one is about to', async () => {
  const { relay, chat, people: all } = await people(['anna', 'boris', 'vera'])
  const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
  // The phone is a second device of Anna's, so both removals come from the same person.
  const phone = await anna.device('phone', relay)
  await anna.admit(phone, chat)
  await untilJoined(chat, [phone, vera])
  const removalsOn = async ({ db }: ChatClient) =>
    (await db.getChatMessages(chat)).filter(({ type }) => type === 'participant_removed').length

  const { permissions } = anna.service
  // The permission is taken while Vera is still a member, and the mock hands it out once it is
  // outdated.
  const right = await permissions.canRemove(chat, anna.did, vera.did)
  // Lets the phone's removal arrive exactly between the permission check and the removal on this
  // device. Real timing would hit this gap only by chance.
  vi.spyOn(permissions, 'canRemove').mockImplementationOnce(async () => {
    await phone.service.removeParticipant(chat, vera.did)
    await until(async () => expect(await anna.members(chat)).toHaveLength(2))
    return right
  })
  await anna.service.removeParticipant(chat, vera.did)
  await until(async () => {
    // Exactly one entry on each device: the second removal finds Vera gone and must not add a line
    // to the timeline.
    for (const client of [anna, phone, boris]) expect(await removalsOn(client)).toBe(1)
  })
})

it('does not warn of a key that a former member was given once her return arrives', async () => {
  const creation = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, people: all } = await people(['anna', 'boris', 'vera'], creation)
  const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
  await anna.service.removeParticipant(chat, vera.did)
  await until(async () => expect(await vera.members(chat)).toHaveLength(2))
  await rejoin(vera.service, vera.avatar, await invite(anna.service, anna.avatar, chat))
  await until(async () => expect(await anna.members(chat)).toHaveLength(3))
  // The key issued after this removal goes to Vera too, as she is a member again. Without her
  // return in the log, it looks like a key given to somebody who was removed.
  await anna.service.removeParticipant(chat, boris.did)

  // Gleb is not connected to the relay of the others, so `receive` decides which events he gets
  // and when.
  const newcomer = await ChatClient.named('gleb')
  const link = await invite(anna.service, anna.avatar, chat)
  await openInvitation(newcomer.service, newcomer.avatar, link)
  const receive = async (rows: RawEventRow[]) => {
    // The rows come from Anna's log, where they are applied already. Resetting `materialized`
    // makes the newcomer's client apply them itself.
    const copies = rows.map((row) => ({ ...row, materialized: false, syncedAt: new Date() }))
    await newcomer.service.handleSyncedEvents(chat, await newcomer.db.receiveRawEvents(copies))
  }
  const [joined] = await anna.service.membership.eventsOf(chat, vera.did, ['J'])
  const log = await anna.db.rawEvents.where({ chatId: chat }).toArray()
  // Everything except Vera's join arrives first, as can happen when history comes in pieces.
  await receive(log.filter(({ id }) => id !== joined!.row.id))
  const warning = () => newcomer.service.state.keyRotations.keyRotationStateOf(chat)
  // This warning is right for what Gleb knows so far. Waiting for it also proves that the missing
  // join matters, so its disappearance below means something.
  await until(() => expect(warning()).toMatchObject({ causeTarget: vera.did }))
  await receive([joined!.row])
  await until(() => expect(warning()).toBeUndefined())
  // The warning must not leave a debt behind, or the newcomer would issue a needless key.
  expect(await newcomer.db.chats.get(chat)).not.toHaveProperty('keyRotationDebt')
})

it('counts what a member wrote after his removal as unsent, and sends it once he returns', async () => {
  const { relay, chat, people: all } = await people(['anna', 'boris'])
  const [anna, boris] = all as [ChatClient, ChatClient]
  const statusOf = async (id: string) => (await boris.db.messagesView.get(id))?.status
  const before = await boris.say(chat, 'Hello')
  await until(async () => expect(await anna.messages(chat)).toHaveLength(1))
  const line = relay.client('boris')
  line.cut({ outMs: Infinity })
  await until(() => expect(boris.service.wsAdapter.isConnected()).toBe(false))
  await anna.service.removeParticipant(chat, boris.did)
  // Boris does not know of his removal yet, so his client takes the message as usual. It is dated
  // after the removal, and the members refuse it.
  const after = await boris.say(chat, 'Hello?')
  line.cut()
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  await until(async () => expect(await statusOf(after)).toBe('pending'))
  const { messageListRegistry: lists } = boris.service.state
  // The open message list keeps its own copy of the status, so the stored row alone would not show
  // what the user sees.
  await until(() => expect(lists.findMessage(after)).toMatchObject({ status: 'pending' }))
  // The message from before the removal was accepted and must not be reset along with the later
  // one.
  expect(await statusOf(before)).toBe('sent')
  expect(await anna.messages(chat)).toHaveLength(1)

  await anna.admit(boris, chat)
  // Nobody sends the message again by hand: the readmission alone has to bring it out.
  await until(async () => expect(await statusOf(after)).toBe('sent'))
  await until(async () => expect(await anna.messages(chat)).toHaveLength(2))
})

it('counts what a member wrote before his removal as sent, even if the relay confirms it later', async () => {
  const { relay, chat, people: all } = await people(['anna', 'boris'])
  const [anna, boris] = all as [ChatClient, ChatClient]
  const before = await boris.say(chat, 'Hello')
  // The relay must have the message before the removal. Otherwise it would count as written in
  // time but never sent, which is another case.
  await until(async () => expect(await boris.db.pendingSends()).toEqual([]))
  await anna.service.removeParticipant(chat, boris.did)
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  relay.set({ replayMs: 0 })

  // As if the page had been closed before the relay's acknowledgement.
  await boris.db.messagesView.update(before, { status: 'pending' })
  // The check below reads the database of the restarted client, which finds the message pending
  // and has to settle it although its author is no longer a member.
  const { db } = await boris.restart()
  await until(async () =>
    expect(await db.messagesView.get(before)).toMatchObject({ status: 'sent' }),
  )
})

it('counts what a member edited and deleted before his removal as sent, even if the relay confirms it later', async () => {
  const { relay, chat, people: all } = await people(['anna', 'boris'])
  const [anna, boris] = all as [ChatClient, ChatClient]
  const { unsentChanges } = boris.service.state
  const ids = [await boris.say(chat, 'draft'), await boris.say(chat, 'oops')]
  await boris.service.editMessage(ids[0]!, 'final')
  await boris.service.deleteMessage(ids[1]!)
  // `has` is passed without its object here and below, so it must work without `this`.
  await until(() => expect(ids.some(unsentChanges.has)).toBe(false))
  await anna.service.removeParticipant(chat, boris.did)
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))

  // As if the connection had been lost before the relay's acknowledgements.
  for (const { id, targetMessageId } of await boris.db.eventsOfTypes(chat, ['E', 'D']))
    unsentChanges.add(targetMessageId!, id)
  // Makes sure that the changes count as unsent again. Without this, the last check would pass
  // even if reconnecting did nothing.
  expect(ids.every(unsentChanges.has)).toBe(true)
  // A cut without a duration reconnects at once, which makes the client settle its open changes
  // with the relay.
  relay.client('boris').cut()
  await until(() => expect(ids.some(unsentChanges.has)).toBe(false))
})

it('counts what a member edited and deleted after his removal as unsent, until he returns', async () => {
  const { relay, chat, people: all } = await people(['anna', 'boris'])
  const [anna, boris] = all as [ChatClient, ChatClient]
  const [draft, oops] = [await boris.say(chat, 'draft'), await boris.say(chat, 'oops')]
  await until(async () => expect(await anna.messages(chat)).toHaveLength(2))
  // The result keeps the order of the two messages, so a failure shows whether the edit or the
  // deletion is at fault.
  const areUnsent = () => [draft, oops].map(boris.service.state.unsentChanges.has)
  const line = relay.client('boris')
  line.cut({ outMs: Infinity })
  await until(() => expect(boris.service.wsAdapter.isConnected()).toBe(false))
  await anna.service.removeParticipant(chat, boris.did)
  await boris.service.editMessage(draft, 'final')
  await boris.service.deleteMessage(oops)
  line.cut()
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  await until(() => expect(areUnsent()).toEqual([true, true]))
  // Anna still sees both messages as they were, because the edit and the deletion are dated after
  // the removal.
  expect(await anna.messages(chat)).toMatchObject([{ text: 'draft' }, { text: 'oops' }])

  await anna.admit(boris, chat)
  await until(() => expect(areUnsent()).toEqual([false, false]))
  // Both changes take effect after the return: one message has its new text, and the other is
  // gone.
  await until(async () => expect(await anna.messages(chat)).toMatchObject([{ text: 'final' }]))
})

/** Creates a channel in which Boris has written a post as a co-author, and disconnects him. */
async function offlineCoAuthor() {
  // Members of a channel cannot post unless their role allows it, so a right can be taken from
  // Boris here without removing him.
  const creation = { chatType: 'channel', encryptionMode: 'basic', inviteMode: 'open' } as const
  const { relay, chat, people: all } = await people(['anna', 'boris'], creation)
  const [anna, boris] = all as [ChatClient, ChatClient]
  const giveRole = (role: string) =>
    anna.service.announceInvitee(chat, { inviteeDid: boris.did, role })
  // Asks Boris's own client, since the tests need to know when the news of a role has reached him,
  // not when Anna sent it.
  const mayPost = async () => (await readOwnStanding(boris, chat, boris.did)).mayPost
  await giveRole('admin')
  await until(async () => expect(await mayPost()).toBe(true))
  // This post goes out while he has the right and the connection, so it serves as the one that
  // must stay sent.
  const post = await boris.say(chat, 'News')
  await until(async () => expect(await anna.messages(chat)).toHaveLength(1))
  const line = relay.client('boris')
  line.cut({ outMs: Infinity })
  await until(() => expect(boris.service.wsAdapter.isConnected()).toBe(false))
  // The line is still cut when this returns. What Boris writes next stays on his device until the
  // test calls `line.cut()`.
  return { relay, anna, boris, chat, line, giveRole, mayPost, post }
}

it('counts what a co-author posted without the right as unsent, until the right is given back', async () => {
  const { anna, boris, chat, line, giveRole, mayPost, post } = await offlineCoAuthor()
  const statusOf = async (id: string) => (await boris.db.messagesView.get(id))?.status
  // The members refuse these too, because they reach them too late.
  await boris.service.editMessage(post, 'Old news')
  // Written while Boris still had the right, unlike the post after the change of role. Both have
  // to end up pending, as neither was published in time.
  const waiting = await boris.say(chat, 'Late news')
  await giveRole('member')
  const after = await boris.say(chat, 'More')
  line.cut()
  await until(async () => expect(await mayPost()).toBe(false))
  for (const refused of [waiting, after])
    await until(async () => expect(await statusOf(refused)).toBe('pending'))
  // The post itself was accepted; only its edit was refused. That is why the status stays sent
  // while `unsentChanges` names the same post.
  expect(await statusOf(post)).toBe('sent')
  const { has: isUnsent } = boris.service.state.unsentChanges
  await until(() => expect(isUnsent(post)).toBe(true))

  // With the right restored, the two posts and the edit go out without any further action by
  // Boris.
  await giveRole('admin')
  for (const accepted of [waiting, after])
    await until(async () => expect(await statusOf(accepted)).toBe('sent'))
  await until(() => expect(isUnsent(post)).toBe(false))
  const texts = async () => (await anna.messages(chat)).map(({ text }) => text)
  // The order is checked too: the refused posts appear in the order in which they were written.
  await until(async () => expect(await texts()).toEqual(['Old news', 'Late news', 'More']))
})

it('shows nobody a post that a former co-author has deleted before he was given the right back', async () => {
  const { anna, boris, chat, line, giveRole, mayPost } = await offlineCoAuthor()
  const statusOf = async (id: string) => (await boris.db.messagesView.get(id))?.status
  const textsOf = async (client: ChatClient) =>
    (await client.messages(chat)).map(({ text }) => text)
  const [deleted, kept] = [await boris.say(chat, 'Late news'), await boris.say(chat, 'More')]
  await giveRole('member')
  line.cut()
  await until(async () => expect(await mayPost()).toBe(false))
  // The deletion must come after both refusals, so that it concerns a post that nobody else has
  // accepted.
  for (const refused of [deleted, kept])
    await until(async () => expect(await statusOf(refused)).toBe('pending'))
  await boris.service.deleteMessage(deleted)
  // The deleted post disappears for Boris at once, although its deletion cannot be published yet.
  expect(await textsOf(boris)).toEqual(['News', 'More'])

  await giveRole('admin')
  await until(async () => expect(await statusOf(kept)).toBe('sent'))
  await until(() => expect(boris.service.state.unsentChanges.has(deleted)).toBe(false))
  // By now the kept post and the deletion have both gone through, so the deleted one is missing
  // because it was withdrawn, not because it is late.
  await until(async () => expect(await textsOf(anna)).toEqual(['News', 'More']))
})

it('deletes a post also if its deletion was refused moments before its author got the right to post back', async () => {
  const { relay, anna, boris, chat, line, giveRole, mayPost } = await offlineCoAuthor()
  const deleted = await boris.say(chat, 'Late news')
  await giveRole('member')
  line.cut()
  await until(async () => expect(await mayPost()).toBe(false))
  const statusOf = async (id: string) => (await boris.db.messagesView.get(id))?.status
  await until(async () => expect(await statusOf(deleted)).toBe('pending'))
  // Anna gets the post with the history, and it waits in her log. The deletion comes too late for that.
  await anna.service.sync?.requestSync(chat)
  // Anna's log now holds the post unapplied. It could appear as soon as Boris may post again,
  // which is what the deletion has to prevent.
  await until(async () => expect(await anna.db.rawEvents.get(deleted)).toBeDefined())
  relay.rule({ client: 'anna', cl: 'r' }, 'drop')
  await boris.service.deleteMessage(deleted)
  const [deletion] = await boris.db.eventsOfTypes(chat, ['D'])
  // The deletion must be on its way to Anna before the role changes. If it came after that, it
  // would be accepted at once, and the test would miss its case.
  await relay.seen({ client: 'anna', dir: 'out', id: deletion!.id })

  await giveRole('admin')
  // Anna's row has to exist and be marked as deleted, so both refused events were applied in the
  // end, the post and its deletion.
  await until(async () =>
    expect(await anna.db.messagesView.get(deleted)).toMatchObject({ isDeleted: true }),
  )
})

it('counts what a co-author wrote offline as unsent if he was removed before it could be sent', async () => {
  const { anna, boris, chat, line, post } = await offlineCoAuthor()
  // Boris was still a member when he wrote this, but the message could not leave his device before
  // Anna removed him.
  const waiting = await boris.say(chat, 'Late news')
  await anna.service.removeParticipant(chat, boris.did)
  line.cut()
  const statusOf = async (id: string) => (await boris.db.messagesView.get(id))?.status
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  await until(async () => expect(await statusOf(waiting)).toBe('pending'))
  // Only the message that was never sent is pending. The post that went out before the outage
  // keeps its status.
  expect(await statusOf(post)).toBe('sent')
  expect(await anna.messages(chat)).toMatchObject([{ text: 'News' }])
})

it('shows nobody what a co-author has posted after he left on another device, and counts it as unsent', async () => {
  const { relay, anna, boris, chat, line, post } = await offlineCoAuthor()
  // The laptop stands for Boris's second device. It needs his seat and the chat's keys to be able
  // to leave on his behalf.
  const laptop = await addLaptop(relay, boris, chat)
  // Anna gets the post before she hears that he has left.
  relay.rule({ client: 'anna', chat, times: 1 }, { delay: 3000 })
  await laptop.service.leaveChat(chat)
  // The first device is offline and does not know that Boris has left, so it lets him edit and
  // post.
  await boris.service.editMessage(post, 'Old news')
  const refused = await boris.say(chat, 'Late news')
  line.cut()
  // Anna shows both posts for a while, since the delay keeps the leaving from her. Without this
  // step, the test could pass without the late post ever having been shown.
  await until(async () => expect(await anna.messages(chat)).toHaveLength(2))
  // Once the leaving arrives, the new post is taken back, while the older post stays with its
  // edited text.
  await until(async () =>
    expect(await anna.messages(chat)).toMatchObject([{ id: post, text: 'Old news' }]),
  )
  await until(async () =>
    expect(await boris.db.messagesView.get(refused)).toMatchObject({ status: 'pending' }),
  )
})

it('takes back whom somebody has removed without a connection, if he was removed himself before that arrived', async () => {
  const relay = await testRelay()
  relay.set({ replayMs: 60_000 })
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], {
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  const [anna, boris] = all
  const clara = await ChatClient.named('clara', relay)
  // Boris admits Clara himself and later removes her, while Anna founded the chat and removes him.
  await boris.admit(clara, chat)
  await untilJoined(chat, [anna, boris, clara])
  relay.client('boris').cut({ outMs: Infinity })
  await until(() => expect(boris.service.wsAdapter.isConnected()).toBe(false))
  await boris.service.removeParticipant(chat, clara.did)
  // Puts a clear gap between the two removals, so that small differences between the clients'
  // clocks cannot swap their order.
  await sleep(3000)
  await anna.service.removeParticipant(chat, boris.did)
  // He hears of his own removal first.
  relay.rule({ client: 'boris', type: 'ack', times: 3 }, { delay: 1000 })
  relay.client('boris').cut()
  const names = async () => (await boris.members(chat)).map(({ name }) => name)
  // His removal of Clara never reached the others in time, so his own list has to show her again,
  // and himself no longer.
  await until(async () => expect((await names()).sort()).toEqual(['anna', 'clara']))

  await rejoin(boris.service, boris.avatar, await invite(anna.service, anna.avatar, chat))
  await until(async () => expect(await boris.members(chat)).toHaveLength(3))
  for (const client of [clara, anna, boris]) {
    await client.say(chat, client.avatar.name)
    // Waiting for silence after each message fixes their order, which the last check compares.
    await untilQuiet(relay)
  }
  // All three can read all three messages, so they share a key again, although the two removals
  // had crossed.
  await untilAllRead(chat, [anna, boris, clara], ['clara', 'anna', 'boris'])
})

it('takes back whom a co-author has removed without a connection, if he has lost the right to publish', async () => {
  const creation = { chatType: 'channel', encryptionMode: 'basic', inviteMode: 'open' } as const
  const { relay, chat, people: all } = await people(['anna', 'boris', 'clara'], creation)
  const [anna, boris, clara] = all as [ChatClient, ChatClient, ChatClient]
  const giveRole = (role: string) =>
    anna.service.announceInvitee(chat, { inviteeDid: boris.did, role })
  const mayPost = async () => (await readOwnStanding(boris, chat, boris.did)).mayPost
  await giveRole('admin')
  await until(async () => expect(await mayPost()).toBe(true))
  relay.client('boris').cut({ outMs: Infinity })
  await until(() => expect(boris.service.wsAdapter.isConnected()).toBe(false))
  await boris.service.removeParticipant(chat, clara.did)
  // As the removal must be clearly older than the loss of the right, some time has to pass between
  // them.
  await sleep(3000)
  await giveRole('member')
  // While he is offline, his own removal of Clara applies on his device, so there is something to
  // take back later.
  expect(await boris.members(chat)).toHaveLength(2)
  relay.client('boris').cut()
  await until(async () => expect(await mayPost()).toBe(false))
  await until(async () => expect(await boris.members(chat)).toHaveLength(3))
  await untilQuiet(relay)
  // Once the relay is quiet, no correction is still on its way, so a single look is enough to show
  // that the lists agree.
  for (const each of [anna, boris, clara]) expect(await each.members(chat)).toHaveLength(3)
})

it('counts a message as unsent whose acceptance is noted while the removal of its author is applied', async () => {
  const { relay, chat, people: all } = await people(['anna', 'boris'])
  const [anna, boris] = all as [ChatClient, ChatClient]
  relay.client('boris').cut({ outMs: Infinity })
  await until(() => expect(boris.service.wsAdapter.isConnected()).toBe(false))
  await anna.service.removeParticipant(chat, boris.did)
  // Their clocks are measured, and can differ a little.
  await sleep(1000)
  const refused = await boris.say(chat, 'Hello?')

  const { messagesView } = boris.db
  const statusOf = async () => (await messagesView.get(refused))?.status
  // The original is kept before the spy replaces it. Otherwise `updateLate` would call itself
  // without end.
  const update = messagesView.update.bind(messagesView)
  // Holds back the note of the relay's acceptance until the removal has been applied on Boris's
  // device. Without this check of `acceptedAt`, the two would meet in this order only by chance.
  const updateLate = async (...[id, changes]: Parameters<typeof update>) => {
    if ('acceptedAt' in changes)
      await until(async () => expect(await boris.members(chat)).toHaveLength(1))
    return update(id, changes)
  }
  const updating = vi.spyOn(messagesView, 'update')
  updating.mockImplementation(updateLate as typeof update)
  relay.client('boris').cut()
  // Proves that an update of this message was really attempted, so that a pending status cannot
  // come from a message that was never touched.
  await until(() => expect(updating).toHaveBeenCalledWith(refused, expect.anything()))
  await untilQuiet(relay)
  // The late note of acceptance must not turn the message into a sent one, since its author was
  // already removed when he wrote it.
  expect(await statusOf()).toBe('pending')
})

it('counts a post as unsent whose acceptance is confirmed after the right to post was withdrawn', async () => {
  const { relay, boris, chat, line, giveRole, mayPost, post } = await offlineCoAuthor()
  const refused = await boris.say(chat, 'Late news')
  await boris.service.editMessage(post, 'Old news')
  await giveRole('member')
  // Holds the acknowledgements back for a second, so that the news of the lost right arrives
  // before them.
  relay.rule({ client: 'boris', type: 'ack' }, { delay: 1000 })
  line.cut()
  await until(async () => expect(await mayPost()).toBe(false))
  // Longer than the delay of one second, so the acknowledgements have come by now and have had
  // their chance to change the status.
  await sleep(2000)
  expect(await boris.db.messagesView.get(refused)).toMatchObject({ status: 'pending' })
  // The edit of the earlier post is judged like the new post: confirmed by the relay, but refused
  // by the members.
  expect(boris.service.state.unsentChanges.has(post)).toBe(true)
})

// Each case is a way to come back that has to publish a join, even if the user does nothing but
// write or open the chat.
it.each<[string, (boris: ChatClient, chat: string) => Promise<unknown>]>([
  ['joined again', ({ service, avatar }, chat) => service.ensureIntroduced(avatar, chat)],
  ['written something', (boris, chat) => boris.say(chat, 'Here I am')],
  [
    'opened the chat on a device without an invite link',
    async ({ db, service, avatar }, chat) => {
      // Without the token, the client cannot join through the link again, so the housekeeping has
      // to introduce the user.
      await db.chats.update(chat, { inviteToken: undefined })
      await createChatEngine(service).runHousekeeping(chat, avatar.id)
    },
  ],
])(
  'counts a removed member who is invited again as a member only once he has %s',
  async (_, comeBack) => {
    const creation = { encryptionMode: 'basic', inviteMode: 'closed' } as const
    const { chat, people: all } = await people(['anna', 'boris'], creation)
    const [anna, boris] = all as [ChatClient, ChatClient]
    // Returns the state of the seat in the database and in the membership cache. Both are
    // compared, since a cache that was not updated would give a different answer.
    const hasJoined = async ({ db, service }: ChatClient) => {
      const member = service.state.membershipCache.get(chat)?.get(boris.did)
      const isSeated = Boolean(await db.getJoinedIntroduction(chat, '', boris.did))
      return [isSeated, Boolean(member?.isActive && member.hotPublicKey)]
    }
    // What a message has looked up about its author's seat must not outlive a change of the seat.
    await boris.say(chat, 'Hello')
    await anna.service.removeParticipant(chat, boris.did)
    await until(async () => expect(await boris.members(chat)).toHaveLength(1))

    const invitation = await invite(anna.service, anna.avatar, chat, boris.did)
    // The invitation alone gives Boris no joined seat. Nothing could be encrypted for him yet, as
    // no hot key is known for the new seat.
    expect(await hasJoined(anna)).toEqual([false, false])
    await openInvitation(boris.service, boris.avatar, invitation)
    // The member list already counts an invited person, so its length is no proof of a join, as
    // the next check shows.
    await until(async () => expect(await boris.members(chat)).toHaveLength(2))
    expect(await hasJoined(boris)).toEqual([false, false])
    await comeBack(boris, chat)
    for (const client of [anna, boris])
      await until(async () => expect(await hasJoined(client)).toEqual([true, true]))
    // Anna's join, and both of Boris.
    const joins = anna.db.messagesView.where({ chatId: chat, type: 'avatar_introduction' })
    await until(async () => expect(await joins.count()).toBe(3))
  },
)

it('retries a failed key rotation after a removal, and skips rotation in an unencrypted chat', async () => {
  const [anna, boris] = [await Writer.named('anna'), await Writer.named('boris')]
  const { service, db, relay } = anna
  // Seats both people directly in the database, which makes the number of sent events below easy
  // to follow.
  const found = async (mode: 'basic' | 'none') => {
    const chat = await anna.chat(mode)
    await anna.seat(chat, anna, { roles: ['creator'] })
    await anna.seat(chat, boris)
    return chat
  }
  const chat = await found('basic')
  const { addRawEvent } = db
  // The first call logs the removal as usual, the second rejects and so fails the new key. Later
  // calls reach the real method again, which lets the retry succeed.
  const logging = vi.spyOn(db, 'addRawEvent').mockImplementationOnce(addRawEvent)
  logging.mockRejectedValueOnce(new Error('no room'))
  await service.removeParticipant(chat, boris.avatar.did)
  // A key that was never announced must not be stored.
  expect(await db.chatKeys.where({ chatId: chat }).count()).toBe(2)
  // The debt names the removed member and is stored with the chat, so the rotation can be made up
  // for later, as `settleAllKeyRotations` does below.
  expect(await db.chats.get(chat)).toMatchObject({ keyRotationDebt: { target: boris.avatar.did } })
  // The removal was sent although its key failed: a member must not stay in the chat because of an
  // error in the rotation.
  expect(await anna.sent()).toEqual(['R'])
  expect(await service.settleAllKeyRotations()).toEqual(new Map([[chat, 'rotated']]))
  expect(await db.chats.get(chat)).not.toHaveProperty('keyRotationDebt')
  // Two events in all: the removal and the key that followed late.
  expect(relay.sent).toHaveLength(2)

  const open = await found('none')
  await service.removeParticipant(open, boris.avatar.did)
  expect(await db.chats.get(open)).not.toHaveProperty('keyRotationDebt')
  // One more than before: the removal in the unencrypted chat, with no key after it.
  expect(relay.sent).toHaveLength(3)
  // A second removal is refused before anything is logged or sent, because Boris has no active
  // seat left.
  await expect(service.removeParticipant(open, boris.avatar.did)).rejects.toThrow(
    'No permission to remove this participant: target_not_member',
  )
})

it('lets in a guest whose join crossed a removal, although the remover has changed her hot key since', async () => {
  const relay = await testRelay()
  const [anna, boris, vera] = await Promise.all([
    ChatClient.named('anna', relay),
    ChatClient.named('boris', relay),
    ChatClient.named('vera', relay),
  ])
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  await anna.admit(boris, chat)
  await until(async () => expect(await anna.members(chat)).toHaveLength(2))

  const line = relay.client('anna')
  line.cut({ outMs: Infinity })
  await until(() => expect(anna.service.wsAdapter.isConnected()).toBe(false))
  // Anna admits Vera while she is offline herself, so Vera's join and the removal of Boris are
  // unknown to each other at first.
  await anna.admit(vera, chat)
  await anna.service.removeParticipant(chat, boris.did)
  // By the time Vera's join is examined, the events that Anna signed earlier carry a hot key that
  // is no longer her current one.
  await anna.rotateHotKey()
  await anna.say(chat, 'Welcome')
  line.cut()
  // The text was written after the removal. Vera can read it only if she was accepted and given
  // the new key.
  await until(async () => expect(await vera.messages(chat)).toMatchObject([{ text: 'Welcome' }]))
})

it('lets in a guest whose link is from before a removal, but not by the link of who was removed', async () => {
  const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { relay, chat, people: all } = await people(['anna', 'boris'], open)
  const [anna, boris] = all as [ChatClient, ChatClient]
  // Like a real link, this names no event of the chat.
  const linkOf = async ({ service, avatar }: ChatClient) => ({
    ...(await invite(service, avatar, chat)),
    bootstrap: [],
  })
  // Both links are made before the removal, so they hold the same old key. They differ only in who
  // invites.
  const [outdated, worthless] = [await linkOf(anna), await linkOf(boris)]
  await anna.service.removeParticipant(chat, boris.did)
  await anna.say(chat, 'Welcome')
  // His page still has the old key, with which it would serve the guests.
  relay.client('boris').cut({ outMs: Infinity })
  relay.set({ replayMs: 0 })

  const [vera, gleb] = [
    await ChatClient.named('vera', relay),
    await ChatClient.named('gleb', relay),
  ]
  // The message was written under the new key, so seeing it is the proof that a guest has been let
  // in.
  const isIn = (guest: ChatClient) =>
    until(async () => expect(await guest.messages(chat)).toMatchObject([{ text: 'Welcome' }]))
  await join(gleb.service, gleb.avatar, worthless)
  // Gleb's client has to know that it is waiting for a key. Only then does his empty list below
  // mean a refusal and not a join that is still running.
  await until(() => expect(gleb.service.state.keylessChats.has(chat)).toBe(true))
  await join(vera.service, vera.avatar, outdated)
  await isIn(vera)
  // Checked after Vera is in, so members who could have given Gleb the key were there, and his
  // link is the reason that they did not.
  expect(await gleb.messages(chat)).toEqual([])
  // A link from a current member lets the same guest in, so the failed attempt before must not
  // stand in his way.
  await join(gleb.service, gleb.avatar, await linkOf(vera))
  await isIn(gleb)
})

it('sends the join of a guest with an old link before the events are retried that she cannot read', async () => {
  const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { relay, chat, people: all } = await people(['anna', 'boris'], open)
  const [anna, boris] = all as [ChatClient, ChatClient]
  // Without the bootstrap events, the link tells nothing about the removal or the key that
  // followed it.
  const link = { ...(await invite(anna.service, anna.avatar, chat)), bootstrap: [] }
  await anna.service.removeParticipant(chat, boris.did)
  const { service, avatar, did } = await ChatClient.named('vera', relay)
  await openInvitation(service, avatar, link)
  await anna.say(chat, 'Welcome')
  // The welcome is written under a key that Vera lacks, so it waits in quarantine. The next step
  // needs such an event to retry.
  await until(() => expect(service.quarantine.hasChat(chat)).toBe(true))

  // In a lively chat, the retries take minutes on a slow device.
  const { receiveIntake } = service
  const admit = receiveIntake.admit.bind(receiveIntake)
  // A retry from the quarantine never finishes here. If the join waited for the retries, it would
  // never be sent, and the last check would time out.
  vi.spyOn(receiveIntake, 'admit').mockImplementation((envelope, arrival) =>
    arrival === 'quarantine' ? new Promise(() => {}) : admit(envelope, arrival),
  )
  void service.ensureIntroduced(avatar, chat)
  await until(async () =>
    expect((await anna.members(chat)).map((member) => member.did)).toContain(did),
  )
})

it('gives no key to a removed member from another device of the remover that has yet to learn of it', async () => {
  const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { relay, chat, people: all } = await people(['anna', 'boris', 'vera', 'gleb'], open)
  const [anna, boris, , gleb] = all as [ChatClient, ChatClient, ChatClient, ChatClient]
  await anna.service.removeParticipant(chat, gleb.did)
  // This copy of the seats is from between the two removals: Gleb is out, and Boris is still in.
  // It becomes the laptop's outdated view.
  const seats = await anna.db.chatIntroductions.toArray()
  await anna.service.removeParticipant(chat, boris.did)

  const laptop = await anna.device('laptop', relay)
  // The laptop must stay offline, or it would hear of the second removal from the relay.
  relay.client('laptop').cut({ outMs: Infinity })
  const log = await anna.db.eventsOfTypes(chat, ['G', 'J', 'R', 'CK'])
  // For rows other than removals, `flatMap` adds nothing, so this is the time of the later
  // removal, that of Boris.
  const last = Math.max(...log.flatMap((row) => (row.envelopeType === 'R' ? row.timestamp : [])))
  // Leaves out only that removal. The key issued because of it stays in, so the laptop sees a key
  // that passes over Boris without knowing why.
  const arrived = log.filter(({ timestamp }) => timestamp !== last)
  await laptop.db.rawEvents.bulkPut(arrived.map((row) => ({ ...row, syncedAt: new Date() })))
  await laptop.db.chatIntroductions.bulkPut(seats)
  await laptop.db.chatKeys.bulkPut(await anna.db.chatKeys.toArray())
  await laptop.db.chats.bulkPut(await anna.db.chats.toArray())
  await reviewChatKeys(laptop.service, chat)
  // Still the two keys from the two removals. A third would mean that the laptop had tried to give
  // Boris the key that he seems to lack.
  expect(await laptop.db.eventsOfTypes(chat, ['CK'])).toHaveLength(2)
})

it('shows a removed member what a guest writes under his old key only once he is back', async () => {
  const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { relay, chat, people: all } = await people(['anna', 'boris'], open)
  const [anna, boris] = all as [ChatClient, ChatClient]
  // Made before the removal, so it carries the key that Boris has as well.
  const link = await invite(anna.service, anna.avatar, chat)
  await anna.service.removeParticipant(chat, boris.did)
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  // The guest gets the new key as soon as a member is online.
  const line = relay.client('anna')
  line.cut({ outMs: Infinity })
  const vera = await ChatClient.named('vera', relay)
  await join(vera.service, vera.avatar, link)
  await vera.say(chat, 'Hello all')
  // Boris receives the message and could decrypt it with his old key, so the key alone does not
  // keep it from being shown.
  await until(async () => expect(await boris.db.eventsOfTypes(chat, ['M'])).toHaveLength(1))
  // Applies the log on purpose. Otherwise the empty list could just mean that the message had not
  // been looked at yet.
  await boris.service.seatWaits.applyLog(chat)
  expect(await boris.messages(chat)).toEqual([])

  line.cut()
  await until(async () => expect(await anna.messages(chat)).toHaveLength(1))
  await anna.admit(boris, chat)
  // After his return, the message that waited in his log appears, and his list equals Anna's.
  await until(async () => expect(await boris.messages(chat)).toEqual(await anna.messages(chat)))
})

it('gives the new key at once to a removed member who comes back', async () => {
  const relay = await testRelay()
  const all = await Promise.all(
    ['anna', 'boris'].map(async (name) => (await ChatClient.named(name, relay)).openMailbox(relay)),
  )
  const [anna, boris] = all as [ChatClient, ChatClient]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(boris, chat)
  for (const client of all)
    await until(async () => expect(await client.members(chat)).toHaveLength(2))
  // Made before the removal, so it cannot contain the new key that Boris will need.
  const link = await invite(anna.service, anna.avatar, chat)
  await anna.service.removeParticipant(chat, boris.did)
  await anna.say(chat, 'Welcome back')
  // He asks for the key in vain, and may not ask again until this stopped clock has moved.
  const keyAsk = boris.service.chatKeyAsk()!
  // The clock is read once and then stands still, so the waiting time between two requests never
  // ends. The key can reach Boris only if a member sends it unasked.
  vi.spyOn(keyAsk, 'clock').mockReturnValue(keyAsk.clock())
  // Repeats the request until it is turned down, which shows that the waiting time has really
  // begun.
  await until(async () => expect(await keyAsk.ask(chat)).toMatchObject({ outcome: 'cooldown' }))
  await join(boris.service, boris.avatar, link)
  const isIn = async () =>
    expect(await boris.messages(chat)).toMatchObject([{ text: 'Welcome back' }])
  await until(isIn)
})

it('asks for the new key when a removed member comes back, although nobody writes', async () => {
  const relay = await testRelay()
  const open = async (name: string) => (await ChatClient.named(name, relay)).openMailbox(relay)
  const [anna, boris] = [await open('anna'), await open('boris')]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(boris, chat)
  await until(async () => expect(await anna.members(chat)).toHaveLength(2))
  const link = await invite(anna.service, anna.avatar, chat)
  await anna.service.removeParticipant(chat, boris.did)
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  // With Anna offline, nobody can hand over the key by themselves, so the request has to come from
  // Boris.
  relay.client('anna').cut({ outMs: Infinity })
  // The spy only records the calls; the requests are still made.
  const asks = vi.spyOn(boris.service.chatKeyAsk()!, 'ask')
  await join(boris.service, boris.avatar, link)
  expect(asks).toHaveBeenCalledWith(chat)

  // Opening the link again, as impatient people do, forgets that the chat waits for a key.
  const { keylessChats, returns } = boris.service.state
  expect(returns.has(chat)).toBe(true)
  keylessChats.delete(chat)
  returns.delete(chat) // As if the page had been reloaded.
  // Joining once more has to restore both notes: that the chat has no key, and that the user is
  // returning. Otherwise the client would stop waiting for the key.
  await boris.service.ensureIntroduced(boris.avatar, chat)
  expect(keylessChats.has(chat)).toBe(true)
  expect(returns.has(chat)).toBe(true)
})

it('no longer waits to be let in once the history tells that the user was removed', async () => {
  const { chat, people: all } = await people(['anna', 'boris'])
  const [anna, boris] = all as [ChatClient, ChatClient]
  const { keylessChats } = boris.service.state
  keylessChats.set(chat, 1) // As if he had heard the members before the history came.
  await anna.service.removeParticipant(chat, boris.did)
  // Someone who was removed will not get a key, so the chat must not go on looking as if it were
  // about to open.
  await until(() => expect(keylessChats.has(chat)).toBe(false))
})

/** Gives somebody another device, which knows a chat and its members, but none of its messages. */
async function addLaptop(relay: Relay, owner: ChatClient, chat: string): Promise<ChatClient> {
  const laptop = await owner.device('laptop', relay)
  for (const name of ['chats', 'chatKeys', 'chatIntroductions'] as const)
    await laptop.db.table(name).bulkPut(await owner.db.table(name).toArray())
  // Of the log, only the membership events are copied. Messages have to come from other devices,
  // which is what makes the laptop useful in these tests.
  const membership = { streamType: 'membership' }
  await laptop.db.rawEvents.bulkPut(await owner.db.rawEvents.where(membership).toArray())
  connectRestoredChat(laptop.service, chat)
  return laptop
}

// Being removed ends the right to new messages, but not to those that the person could read
// before.
it.each(['open', 'closed'] as const)(
  'gives another device of a removed person what they could read in the chat, if it is %s',
  async (inviteMode) => {
    const creation = { encryptionMode: 'basic', inviteMode } as const
    const { relay, chat, people: all } = await people(['anna', 'boris'], creation)
    const [anna, boris] = all as [ChatClient, ChatClient]
    await anna.say(chat, 'Hello')
    // Boris must have received the message before the removal, since the laptop may ask only for
    // what he could read then.
    await until(async () => expect(await boris.messages(chat)).toHaveLength(1))
    await anna.service.removeParticipant(chat, boris.did)
    await until(async () => expect(await boris.members(chat)).toHaveLength(1))
    relay.set({ replayMs: 0 })
    const laptop = await addLaptop(relay, boris, chat)
    await laptop.service.sync?.requestSync(chat)
    await until(async () => expect(await laptop.messages(chat)).toMatchObject([{ text: 'Hello' }]))
  },
)

it('counts the time that a guest waits for the new key from her first join on', async () => {
  const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { relay, chat, people: all } = await people(['anna', 'boris'], open)
  const [anna, boris] = all as [ChatClient, ChatClient]
  // Boris made the link and is then removed, so it cannot give Vera the new key, and she has to
  // wait.
  const link = { ...(await invite(boris.service, boris.avatar, chat)), bootstrap: [] }
  await anna.service.removeParticipant(chat, boris.did)
  relay.client('boris').cut({ outMs: Infinity })
  const { service, avatar } = await ChatClient.named('vera', relay)
  await openInvitation(service, avatar, link)
  const { keylessChats } = service.state
  // The value is the time since when the chat has waited. An early 1 stands out, so the checks can
  // tell whether it was replaced.
  keylessChats.set(chat, 1)
  await service.ensureIntroduced(avatar, chat)
  // The first join starts the waiting time afresh, replacing the 1 by the current time.
  expect(keylessChats.get(chat)).toBeGreaterThan(1)
  keylessChats.set(chat, 1)
  await service.ensureIntroduced(avatar, chat, { force: true })
  // A repeated join, even a forced one, keeps the earlier start. Otherwise each attempt would make
  // the wait look shorter than it is.
  expect(keylessChats.get(chat)).toBe(1)
})

it('shows a message that was written under the key of a member who was being removed', async () => {
  const names = ['anna', 'boris', 'vera']
  const { relay, chat, people: all } = await people(names, { encryptionMode: 'enhanced' })
  const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
  const gleb = await ChatClient.named('gleb', relay)
  const line = relay.client('anna')
  line.cut({ outMs: Infinity })
  await until(() => expect(anna.service.wsAdapter.isConnected()).toBe(false))
  await vera.admit(gleb, chat)
  await until(async () => expect(await vera.members(chat)).toHaveLength(4))
  await vera.service.removeParticipant(chat, gleb.did)
  // Boris must hold the key that Vera issued for the removal of Gleb before he writes, or he would
  // still use an older one that Anna knows.
  await until(async () =>
    expect(await boris.service.keys.chatKeys.getChatKeyChain(chat)).toHaveLength(4),
  )
  await boris.say(chat, 'Crossing')
  // Anna has heard neither of Gleb nor of the key that Vera issued, so to her the key arrives from
  // somebody she has just removed.
  await anna.service.removeParticipant(chat, vera.did)
  line.cut()
  // Anna has to accept that key for reading, since the message comes from Boris, who is still a
  // member.
  await until(async () => expect(await anna.messages(chat)).toMatchObject([{ text: 'Crossing' }]))
})

it('shows nobody what a removed member has deleted before he was let in again', async () => {
  const { relay, chat, people: all } = await people(['anna', 'boris'])
  const [anna, boris] = all as [ChatClient, ChatClient]
  const line = relay.client('boris')
  line.cut({ outMs: Infinity })
  await until(() => expect(boris.service.wsAdapter.isConnected()).toBe(false))
  await anna.service.removeParticipant(chat, boris.did)
  // Both are dated after the removal and stay on Boris's device as unsent, so one can be deleted
  // before anybody has seen it.
  const [oops, kept] = [await boris.say(chat, 'oops'), await boris.say(chat, 'kept')]
  line.cut()
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  const statusOf = async (id: string) => (await boris.db.messagesView.get(id))?.status
  // Waits for both refusals, so that the deletion concerns a message that is known to be unsent.
  for (const id of [oops, kept]) await until(async () => expect(await statusOf(id)).toBe('pending'))
  await boris.service.deleteMessage(oops)
  await anna.admit(boris, chat)
  await until(async () => expect(await statusOf(kept)).toBe('sent'))
  // A later message serves as a mark: when Anna has it, the earlier ones have had time to arrive
  // as well.
  await boris.say(chat, 'Tea?')
  // The whole list is compared, so the deleted message would be noticed if it appeared anywhere in
  // it.
  await until(async () =>
    expect(await anna.messages(chat)).toMatchObject([{ text: 'kept' }, { text: 'Tea?' }]),
  )
})
