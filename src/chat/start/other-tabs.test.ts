/*
 * Runs several tabs of one person against a test relay and checks that each stays correct when
 * another tab does the work or closes halfway. Tabs of one person see the same stored rows but
 * have their own service, caches and database connection. The tests therefore write through one
 * tab and look at another, or close one and let the other finish. Results arrive in the
 * background, so nearly all expectations are polled with until.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf } from '@test/support/chat/group'
import { withhold } from '@test/support/chat/hostile'
import { loseTab } from '@test/support/lose-tab'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { buildCallEndEnvelope } from '@/protocol/events/builders'
import { RING_EXPIRY_MS } from '@/protocol/events/calls'
import { parseTransport } from '@/protocol/events/envelope'

it('keeps chats, members and keys in step across tabs, whichever tab applied the event', async () => {
  const relay = await testRelay()
  relay.set({ replayMs: 60_000 })
  const all = await Promise.all(['anna', 'boris', 'vera'].map((n) => ChatClient.named(n, relay)))
  const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
  const tabs = [anna, await anna.tab('anna, once more', relay)] as const
  const chat = await boris.create({ encryptionMode: 'basic', inviteMode: 'open' })
  // Asks the tabs one after the other, so it returns only when both have seen the same number of
  // members.
  const agreeOn = async (members: number) => {
    for (const tab of tabs)
      await until(async () => expect(await tab.members(chat)).toHaveLength(members))
  }
  await boris.admit(anna, chat)
  await agreeOn(2)
  await boris.admit(vera, chat)
  await agreeOn(3)
  await boris.service.removeParticipant(chat, vera.did)
  await agreeOn(2)

  const version = async ({ service }: ChatClient) =>
    (await service.keys.chatKeys.getCurrentMetaKey(chat))?.version
  // Boris removed Vera, so his key version is the one to reach. Waiting for it keeps the messages
  // below from being sent during the key change.
  for (const tab of tabs)
    await until(async () => expect(await version(tab)).toBe(await version(boris)))
  // Sent before the message of Boris, so that the exact list below would also expose hers if a tab
  // had accepted it.
  await vera.say(chat, 'I am still here')
  await boris.say(chat, 'Among us')
  await until(async () => {
    const texts = (await anna.messages(chat)).map(({ text }) => text)
    expect(texts).toEqual(['Among us'])
  })

  // Disconnect the tab that joined the chat, leaving only the other one.
  anna.service.disconnect()
  await boris.say(chat, 'Good night')
  // Two messages, 'Among us' and 'Good night': the second can only have come through the remaining
  // tab's own connection.
  await until(async () => expect(await tabs[1].messages(chat)).toHaveLength(2))
})

it('forgets a guest whose seat another tab has taken back', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const tab = await anna.tab('anna, once more', relay)
  // Undefined until the roster is loaded in this tab.
  const shown = () => tab.service.state.membershipCache.get(chat)?.getActiveDids()
  // Without a loaded roster there would be nothing to forget, and a deleted seat could not be
  // traced back to its chat, since its row is gone.
  await tab.service.state.membershipCache.ensureLoaded(chat)
  expect(shown()).toContain(boris.did)

  const { db } = anna.service
  const seats = await db.seatsOf(chat, boris.did)
  // Goes straight to the table, past the first tab's service, so the second tab can learn of it
  // only by watching the table. All seats of Boris must go, because a member with one seat left is
  // kept.
  await db.chatIntroductions.bulkDelete(seats.map(({ id }) => id))
  await until(() => expect(shown()).toEqual([anna.did]))
})

it('tells a tab that a call has ended, though another tab was the first to log that', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const tab = await anna.tab('anna, once more', relay)
  const calls = { handleEvent: vi.fn(), queryCall: vi.fn() }
  Object.assign(tab.service.ports, { calls })
  // Cut off from the relay, this tab receives the event only when the test hands it over below.
  tab.service.disconnect()
  await boris.service.sendCallStreamEvent(
    buildCallEndEnvelope(boris.did, 'call', 1, 0, [boris.did]),
    chat,
  )
  const ends = () => anna.db.rawEvents.filter((row) => row.envelopeType === 'CE').toArray()
  // The match also fixes the length: one row, already applied by the first tab.
  await until(async () => expect(await ends()).toMatchObject([{ materialized: true }]))
  const [logged] = await ends()
  // The tab finds the event already logged, yet its own call handler must still hear of it.
  await tab.service.receiveIntake.admit(parseTransport(logged!.envelope)!, 'live')
  expect(calls.handleEvent).toHaveBeenCalledExactlyOnceWith(
    chat,
    expect.objectContaining({ T: 'CE', cid: 'call' }),
    expect.objectContaining({ arrival: 'live' }),
  )

  // Whoever repeats an old event must not end a call to which its author has returned.
  await anna.db.rawEvents.update(logged!.id, { syncedAt: new Date(Date.now() - RING_EXPIRY_MS) })
  await tab.service.receiveIntake.admit(parseTransport(logged!.envelope)!, 'live')
  // The count includes the call from before, so 1 means that the repeated event was not passed on.
  expect(calls.handleEvent).toHaveBeenCalledTimes(1)
})

it('makes the new key and announces the new name that a closed tab still owed', async () => {
  // Settling after a closed tab starts with a delay, which virtual time spares the test.
  useVirtualTime()
  const relay = await testRelay()
  const creation = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(relay, ['anna', 'boris', 'vera'], creation)
  const [closed, boris, vera] = all
  const { db, service } = await closed.tab('anna, once more', relay)
  service.subscribeAndSyncChats([chat])
  // The removal is stored by then, but no new key.
  closed.fuse.blowAtWrite(5)
  // Goes on as soon as the fuse has blown, without relying on the interrupted removal to settle.
  await Promise.race([closed.service.removeParticipant(chat, vera.did), closed.fuse.blown])
  closed.db.close()
  // Written through the surviving tab's connection, since the other is closed. Together with the
  // flag below it stands for a new name that nobody has been told yet.
  await db.avatars.update(closed.avatar.id, { name: 'Ann' })
  await db.chats.update(chat, { isProfileUnannounced: true })
  // Proves that the key event counted below was made after the tab was lost.
  expect(await db.eventsOfTypes(chat, ['CK'])).toEqual([])

  loseTab()
  await until(async () => {
    // Exactly one key, and the new name is read from Boris, so the announcement has really crossed
    // the relay.
    expect(await db.eventsOfTypes(chat, ['CK'])).toHaveLength(1)
    expect((await boris.members(chat)).map(({ name }) => name)).toContain('Ann')
  })
})

it('applies what a closed tab had only logged', async () => {
  useVirtualTime()
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [closed, boris] = all
  const { db } = await closed.tab('tab', relay)
  // Neither tab may get the message from the relay, or it would be applied in the usual way and
  // the backlog would go untested.
  for (const name of ['anna', 'tab']) withhold(relay, name)
  const id = await boris.say(chat, 'Tea?')
  await until(async () => expect(await boris.db.pendingSends()).toEqual([]))
  // Copies the event from the sender's log into the shared one without applying it, the state that
  // a tab leaves when it closes in between.
  await closed.db.receiveRawEvents([(await boris.db.rawEvents.get(id))!])
  closed.db.close()

  loseTab()
  await until(async () => expect(await db.getMessageView(id)).toMatchObject({ content: 'Tea?' }))
  // Polled separately because the unread count is brought up to date after the message itself is
  // applied.
  await until(async () => expect(await db.chats.get(chat)).toMatchObject({ unreadCount: 1 }))
})
