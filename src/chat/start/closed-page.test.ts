/*
 * Closes a chat client before each write of an action in turn, restarts it, and checks that it can
 * go on from what it had stored. closeAtEveryWrite has a story set up its clients on a new relay,
 * arms the fuse of one of them, runs the action and hands the restarted client to the story's
 * check. It moves one write further each round, until the action gets through without being cut.
 * The second group of tests restarts a client once, at a moment that the test picks. Tab locks go
 * through a mock, so that a closed client's locks can be released for it.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilAllRead, untilJoined, untilQuiet } from '@test/support/chat/group'
import { inject, loggedEnvelope, withhold } from '@test/support/chat/hostile'
import { invite, join, openInvitation, rejoin } from '@test/support/chat/joining'
import { updateAvatar } from '@test/support/chat/update-avatar'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'

/**
 * Vitest moves vi.mock above the imports, so the set that its factory refers to is hoisted too. It
 * then exists even if a lock is taken while modules load.
 */
const heldLocks = vi.hoisted(() => new Set<() => void>())

// Keeps the real module and wraps only the function that takes a lock. The lock is really held,
// and the test merely learns how to release it.
vi.mock(import('@/platform/tabs/tab-locks'), async (importOriginal) => {
  const locks = await importOriginal()
  return {
    ...locks,
    async acquireTabLock(...request) {
      const release = await locks.acquireTabLock(...request)
      // Recorded only once the lock is granted, so a request that still waits has no entry here.
      heldLocks.add(release)
      return release
    },
  }
})

beforeEach(useVirtualTime)

const OPEN = { encryptionMode: 'basic', inviteMode: 'open' } as const

/** What a client is about to do, and the checks for after it was closed midway and restarted. */
interface Story {
  /**
   * The client whose fuse is armed and which is restarted. Other clients of the story stay as they
   * are.
   */
  client: ChatClient
  /**
   * May stay unsettled after the client was closed, so nothing may wait for it alone.
   */
  act: () => Promise<unknown>
  /**
   * Runs after every round, also after the one in which the action was finished. It therefore has
   * to accept each state that a closing may leave, from nothing done to all done.
   */
  expectSound: (restarted: ChatClient) => Promise<void>
}

/**
 * Plays a story once for every write of its action, closing the client just before that write.
 * Returns the number of writes.
 */
async function closeAtEveryWrite(tell: (relay: Relay) => Promise<Story>): Promise<number> {
  // The loop has no upper bound and ends with the first round in which the fuse stays whole. An
  // action with 3 writes takes four rounds: the client is closed before writes 1, 2 and 3, round 4
  // runs through, and the result is 4 - 1 = 3.
  for (let write = 1; ; write++) {
    // A new relay for each round keeps events of an earlier, broken round away from this one.
    const relay = await testRelay()
    const { client, act, expectSound } = await tell(relay)
    // Armed after the story is set up, so that the writes of the preparation are not closing
    // points.
    client.fuse.blowAtWrite(write)
    // A cut action may never settle, and then the blown fuse ends the wait. If the action itself
    // rejects first, the round fails.
    await Promise.race([act(), client.fuse.blown])
    // Read before the restart, because only the action may decide whether this was the last round.
    const isPastLastWrite = !client.fuse.isBlown
    // The browser does so when a page closes. The other clients are idle now.
    for (const release of heldLocks) release()
    // Emptied so that the next round does not release these locks again.
    heldLocks.clear()
    // The same check runs in every round, so the error names the write at which the client was
    // closed and keeps the original failure as its cause.
    await expectSound(await client.restart()).catch((cause: unknown) => {
      throw new Error(`Unsound after closing at write ${write}`, { cause })
    })
    // Returns only after the check, so a finished action has to survive a restart as well.
    if (isPastLastWrite) return write - 1
  }
}

describe('a client closed at any write', () => {
  it.each(['enhanced', 'none'] as const)(
    'has a whole new chat (%s) or none of it',
    async (encryptionMode) => {
      const writes = await closeAtEveryWrite(async (relay) => {
        const client = await ChatClient.named('anna', relay)
        const chatType = encryptionMode === 'none' ? 'channel' : 'group'
        return {
          client,
          act: () => client.create({ encryptionMode, chatType }),
          async expectSound(anna) {
            const [chat] = await anna.db.chats.toArray()
            // Without a chat there must be no key left over from it either. The check ends here,
            // as there is nothing to talk in.
            if (!chat) return expect(await anna.db.chatKeys.count()).toBe(0)
            expect(chat).toMatchObject({ type: chatType, encryptionMode })
            // A stored chat must come with both of its first events, since a chat with only one of
            // them would be half created.
            expect(await anna.db.eventsOfTypes(chat.id, ['G', 'J'])).toHaveLength(2)
            await untilJoined(chat.id, [anna])
            // Sending and reading a message shows that the chat is usable and not merely present
            // in the tables.
            await anna.say(chat.id, 'Tea?')
            await untilAllRead(chat.id, [anna], ['Tea?'])
          },
        }
      })
      // Guards the test itself: with fewer than two writes there would be no closing between two
      // writes, and the rounds would prove little.
      expect(writes).toBeGreaterThan(1)
    },
  )

  it('finishes a join, or has no chat', async () => {
    const writes = await closeAtEveryWrite(async (relay) => {
      const { chat, all } = await groupOf(relay, ['anna'])
      const [anna] = all
      const client = await ChatClient.named('boris', relay)
      // Made out to this client and used again after the restart if the first join left no chat.
      const invitation = await invite(anna.service, anna.avatar, chat, client.did)
      return {
        client,
        act: () => join(client.service, client.avatar, invitation),
        async expectSound(boris) {
          // Joins again only if there is no chat. If there is one, the restarted client has to
          // finish the join by itself.
          if (!(await boris.db.chats.get(chat))) await join(boris.service, boris.avatar, invitation)
          await untilJoined(chat, [anna, boris])
          await boris.say(chat, 'Tea?')
          await untilAllRead(chat, [anna, boris], ['Tea?'])
          // One join for each of the two members. A restart that sent a second join for boris
          // would make it three.
          expect(await anna.db.eventsOfTypes(chat, ['J'])).toHaveLength(2)
        },
      }
    })
    expect(writes).toBeGreaterThan(1)
  })

  it('delivers a message once', async () => {
    const writes = await closeAtEveryWrite(async (relay) => {
      const { chat, all } = await groupOf(relay, ['anna', 'boris'])
      const [client, boris] = all
      return {
        client,
        act: () => client.say(chat, 'Tea?'),
        // There is no branch for a lost message: at whichever write the author was closed, both
        // members must end up with the one text.
        expectSound: (anna) => untilAllRead(chat, [anna, boris], ['Tea?']),
      }
    })
    expect(writes).toBeGreaterThan(1)
  })

  it('brings a returned peer the reaction that it had missed', async () => {
    const writes = await closeAtEveryWrite(async (relay) => {
      const { chat, all } = await groupOf(relay, ['anna', 'boris'], { chatType: 'direct' })
      // The client to be closed is boris, who stays in the chat and holds the reaction, not the
      // peer who returns.
      const [anna, client] = all
      const id = await anna.say(chat, 'Tea?')
      await untilAllRead(chat, all, ['Tea?'])
      await anna.service.leaveChat(chat)
      // The reaction must be added while anna is out of the chat, so boris has to know of her exit
      // first.
      await until(async () => expect(await client.members(chat)).toHaveLength(1))
      await client.service.reactionService.addReaction(chat, id, '❤️')
      // Looks into anna's database, which is not the one that was closed, and so needs no
      // restarted client as its argument.
      const expectSound = () =>
        until(async () => expect(await anna.db.getReactionsForChat(chat)).toHaveLength(1))
      return {
        client,
        // The action is anna's return, but the writes that count are those that it causes at
        // boris. Waiting for the reaction keeps the action open until he has done his part.
        async act() {
          await anna.service.returnToChat(chat)
          await expectSound()
        },
        expectSound,
      }
    })
    expect(writes).toBeGreaterThan(1)
  })

  it('keeps the history that it has received, with nobody left to send it again', async () => {
    const writes = await closeAtEveryWrite(async (relay) => {
      const { chat, all } = await groupOf(relay, ['anna', 'boris'])
      const [anna, client] = all
      // Keeps the events from boris, so that he gets them only from the log that is handed to him
      // below.
      withhold(relay, 'boris')
      const draft = await anna.say(chat, 'Tea?')
      await anna.say(chat, 'At five?')
      await anna.service.editMessage(draft, 'Coffee?')
      await until(async () => expect(await anna.db.eventsOfTypes(chat, ['E'])).toHaveLength(1))
      const log = await anna.db.rawEvents.where({ chatId: chat }).toArray()
      // From here on anna is closed too, so whatever boris loses cannot be had from her again.
      anna.fuse.blow()
      // Tells the check whether the log had been stored when boris was closed. It is declared
      // inside the story, so each round starts with false.
      let isReceived = false
      return {
        client,
        async act() {
          // Storing the events and handling them are separate steps. A closing between the two is
          // the case in which the restart must pick up the stored rows.
          const rows = await client.db.receiveRawEvents(log)
          isReceived = true
          await client.service.handleSyncedEvents(chat, rows)
        },
        async expectSound(boris) {
          // The edit must have been applied to the first message, which keeps its place before the
          // second. If the log was not stored in full, no message is demanded.
          if (isReceived) await untilAllRead(chat, [boris], ['Coffee?', 'At five?'])
          // Demanded in either case: after the restart no arrival may stay behind unhandled.
          await until(async () => expect(await boris.db.arrivals.count()).toBe(0))
        },
      }
    })
    expect(writes).toBeGreaterThan(2)
  })

  it('gets the whole history if it joins a chat again that it was deleting for good', async () => {
    const writes = await closeAtEveryWrite(async (relay) => {
      const { chat, all } = await groupOf(relay, ['anna', 'boris'], OPEN)
      const [anna, client] = all
      for (const text of ['Tea?', 'At five?']) await anna.say(chat, text)
      await untilAllRead(chat, all, ['Tea?', 'At five?'])
      // Leaving belongs to the preparation, so only the writes of the purge are closing points.
      await client.service.leaveChat(chat)
      return {
        client,
        act: () => client.service.purgeChat(chat),
        async expectSound(boris) {
          // The purge may have been cut anywhere, so boris rejoins over whatever remains, with a
          // new invitation.
          await rejoin(boris.service, boris.avatar, await invite(anna.service, anna.avatar, chat))
          boris.service.subscribeAndSyncChats([chat])
          // Remains of a purge that was cut must not make the client believe that it still has
          // messages which are gone.
          await untilAllRead(chat, [anna, boris], ['Tea?', 'At five?'])
        },
      }
    })
    expect(writes).toBeGreaterThan(2)
  })

  it('shows the members the name that it has itself', async () => {
    const writes = await closeAtEveryWrite(async (relay) => {
      const { chat, all } = await groupOf(relay, ['anna', 'boris'])
      const [client, boris] = all
      const { db, service, avatar } = client
      return {
        client,
        act: () => updateAvatar({ db, seats: service.seatAnnouncer() }, avatar.id, { name: 'Ann' }),
        expectSound: (anna) =>
          until(async () => {
            // Read from the restarted client's own database, so both the old name and 'Ann' will
            // do. What counts is that boris sees the same one.
            const { name } = (await anna.db.avatars.get(avatar.id))!
            expect((await boris.members(chat)).map((member) => member.name)).toContain(name)
          }),
      }
    })
    expect(writes).toBeGreaterThan(1)
  })

  it('finishes a removal with a new key at once, or has removed nobody', async () => {
    const writes = await closeAtEveryWrite(async (relay) => {
      const { chat, all } = await groupOf(relay, ['anna', 'boris', 'vera'], OPEN)
      const [client, boris, vera] = all
      return {
        client,
        act: () => client.service.removeParticipant(chat, vera.did),
        async expectSound(anna) {
          // If no removal was stored, the restarted client makes it now. If one was stored, it has
          // to complete the rest without being asked.
          if (!(await anna.db.firstEventOfType(chat, 'R')))
            await anna.service.removeParticipant(chat, vera.did)
          await until(async () => expect(await anna.members(chat)).toHaveLength(2))
          // Only a removal made on another device may wait for that device's key.
          expect((await anna.db.chats.get(chat))!.keyRotationDebt?.receivedAt).toBeUndefined()
          // The message below is sent only once the new key's event exists, because vera must not
          // be able to read it.
          await until(async () => expect(await anna.db.firstEventOfType(chat, 'CK')).toBeDefined())
          await anna.say(chat, 'Tea?')
          await untilAllRead(chat, [anna, boris], ['Tea?'])
          for (const each of [boris, vera])
            await until(async () => expect(await each.members(chat)).toHaveLength(2))
          // Checked last, when boris has read the message and vera has learned of the removal, so
          // that an empty list means more than a slow delivery.
          expect(await vera.messages(chat)).toEqual([])
        },
      }
    })
    expect(writes).toBeGreaterThan(1)
  })

  it('keeps a member whose exit arrives after his return', async () => {
    const writes = await closeAtEveryWrite(async (relay) => {
      const { chat, all } = await groupOf(relay, ['anna', 'boris', 'vera'])
      const [anna, client, vera] = all
      withhold(relay, 'boris')
      await vera.service.leaveChat(chat)
      // The return starts only after anna has seen the exit, which gives the two a clear order in
      // time.
      await until(async () => expect(await anna.members(chat)).toHaveLength(2))
      await anna.admit(vera, chat)
      await until(async () => expect(await anna.members(chat)).toHaveLength(3))
      const events = await anna.db.eventsOfTypes(chat, ['I', 'J', 'L'])
      // Takes the latest event of each type, because the joins from the start of the chat are in
      // the log as well. Without a start value, reduce throws on an empty list, so a missing event
      // fails here.
      const [exit, ...others] = ['L', 'I', 'J'].map((type) =>
        events
          .filter(({ envelopeType }) => envelopeType === type)
          .reduce((one, other) => (one.timestamp > other.timestamp ? one : other)),
      )
      // The events of the return reach boris during the preparation, one after the other. The
      // older exit is left for the action.
      for (const { id } of others) await inject(client, await loggedEnvelope(anna, id))
      return {
        client,
        async act() {
          await inject(client, await loggedEnvelope(anna, exit!.id))
          // Keeps the action open for a while, so that writes which follow the injection are still
          // closing points.
          await sleep(1000)
        },
        // The exit is older than the return, so it must not take vera out again: three members,
        // not two.
        expectSound: (boris) =>
          until(async () => expect(await boris.members(chat)).toHaveLength(3)),
      }
    })
    expect(writes).toBeGreaterThan(2)
  })

  it('can still exchange messages in all its chats after a hot key change', async () => {
    const writes = await closeAtEveryWrite(async (relay) => {
      const { chat, all } = await groupOf(relay, ['anna', 'boris'])
      const [client, boris] = all
      // A second chat, because a key change that was cut could leave one chat in order and the
      // other not.
      const second = await client.create(OPEN)
      await client.admit(boris, second)
      await untilJoined(second, all)
      return {
        client,
        act: () => client.rotateHotKey(),
        async expectSound(anna) {
          for (const each of [chat, second]) await anna.say(each, 'Tea?')
          for (const each of [chat, second]) {
            await untilAllRead(each, [anna, boris], ['Tea?'])
            // The answer tests the other direction: boris must be able to write to anna after her
            // key change too.
            await boris.say(each, 'Yes')
            await untilAllRead(each, [anna, boris], ['Tea?', 'Yes'])
          }
        },
      }
    })
    expect(writes).toBeGreaterThan(1)
  })
})

describe('after a restart', () => {
  it('shows its author an edit that was made before any chat was opened', async () => {
    const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
    const [before, boris] = all
    const id = await before.say(chat, 'Tea?')
    await untilAllRead(chat, all, ['Tea?'])

    // The edit follows directly, with no chat opened in between, so the new client has to find the
    // message from storage.
    const anna = await before.restart()
    await anna.service.editMessage(id, 'Coffee?')
    await untilAllRead(chat, [boris, anna], ['Coffee?'])
  })

  it('sends a new chat key that was stored but reached nobody', async () => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'boris'])
    const [before, boris] = all
    // Lets the events of the group's creation arrive first, so that only those of the rotation are
    // dropped.
    await untilQuiet(relay)
    const stopDropping = withhold(relay, 'boris')
    await before.service.rotateChatKey(chat, 'manual rotation')
    await untilQuiet(relay)
    before.fuse.blow()
    // Comes after the client was closed. In the opposite order the old client might still deliver
    // the key, and the restart would prove nothing.
    stopDropping()

    const anna = await before.restart()
    await anna.say(chat, 'Tea?')
    await untilAllRead(chat, [anna, boris], ['Tea?'])
  })

  it('announces the hot key change and the removal that it had made offline', async () => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'boris', 'vera'], OPEN)
    const [before, boris, vera] = all
    await untilQuiet(relay)
    // Cuts the client off from the relay, so that the two changes below are stored but not sent
    // until the restart.
    before.service.wsAdapter.getPoolRouter().halt()
    await before.rotateHotKey()
    await before.service.removeParticipant(chat, vera.did)

    const anna = await before.restart()
    await anna.say(chat, 'Tea?')
    await untilAllRead(chat, [anna, boris], ['Tea?'])
    // Shows that boris has heard of the removal, which was made while anna was offline.
    await until(async () => expect(await boris.members(chat)).toHaveLength(2))
  })

  it('sends no new join for a member who was removed', async () => {
    const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], OPEN)
    const [anna, boris] = all
    await anna.service.removeParticipant(chat, boris.did)
    // The restart must come after boris has learned of his removal, for this knowledge is what
    // should hold back a join.
    await until(async () => expect(await boris.members(chat)).toHaveLength(1))

    const { db } = await boris.restart()
    // The joins of anna and boris from the start. A third would be a new one, sent by the restart.
    expect(await db.eventsOfTypes(chat, ['J'])).toHaveLength(2)
  })

  it('sends no join for the reader of a public channel', async () => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna'], {
      chatType: 'channel',
      encryptionMode: 'none',
    })
    const [anna] = all
    const reader = await ChatClient.named('boris', relay)
    await openInvitation(
      reader.service,
      reader.avatar,
      await invite(anna.service, anna.avatar, chat),
    )

    const { db } = await reader.restart()
    // Only anna's own join. The reader has opened the invitation without becoming a member, and a
    // restart must not change that.
    expect(await db.eventsOfTypes(chat, ['J'])).toHaveLength(1)
  })
})
