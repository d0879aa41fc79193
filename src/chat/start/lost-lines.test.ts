/*
 * Runs whole chat clients against a test relay, makes chosen clients miss envelopes, and checks
 * that messages, keys and membership agree again afterwards. A typical test builds a group, loses
 * something inside `missedBy`, then either cuts a connection or hands over one stored envelope,
 * and waits for the expected state. The relay rules pick clients by name, so a name given to a
 * rule must be the one that the client was created with. Nothing repairs the loss by hand; the
 * wait at the end succeeds only if the clients catch up by themselves.
 */
import { beforeEach, expect, it } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { sleep } from '@/base/sleep'
import { ChatClient } from '@test/support/chat/chat-client'
import {
  groupOf,
  phoneTabletAndBoris,
  untilAllRead,
  untilJoined,
  untilQuiet,
} from '@test/support/chat/group'
import { invite, join, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { QUARANTINE_PER_SENDER_LIMIT } from '../receive/quarantine'

beforeEach(useVirtualTime)

/**
 * Groups that are made without these modes are the closed chats of the test titles.
 */
const OPEN = { encryptionMode: 'basic', inviteMode: 'open' } as const

/** Runs `work` while the named clients receive nothing, so that they miss it for good. */
async function missedBy(relay: Relay, names: string[], work: () => Promise<unknown>) {
  // Envelopes that are still on their way must arrive first. Otherwise the rules would drop them
  // too, and the clients would miss more than `work`.
  await untilQuiet(relay)
  const stops = names.map((client) => relay.rule({ client, type: 'envelope' }, 'drop'))
  await work()
  // Lifting the rules before the traffic has died down would let late envelopes through, and the
  // loss under test might not happen.
  await untilQuiet(relay)
  for (const stop of stops) stop()
}

/**
 * Without `outMs: Infinity` the client may come back, and the tests wait for the catch-up that
 * follows.
 */
const reconnect = (relay: Relay, name: string) => relay.client(name).cut({ abrupt: true })

it('fills a gap although the first history response was lost with the connection', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  await missedBy(relay, ['boris'], () => anna.say(chat, 'one'))
  await anna.say(chat, 'two')
  // Boris now holds 'two' without 'one', so the gap exists before he asks for history.
  await untilAllRead(chat, [boris], ['two'])
  // Boris asks while no envelope reaches him, so the answer is lost. If his client went on waiting
  // for that answer after the reconnect, 'one' would stay missing.
  await missedBy(relay, ['boris'], () => boris.service.sync!.initiateSync(chat))

  reconnect(relay, 'boris')
  await untilAllRead(chat, all, ['one', 'two'])
})

it('catches up with a member who changed her hot key in our absence', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna] = all
  // The message follows the key change, so Boris has to learn the new key from the history before
  // he can accept 'one'.
  await missedBy(relay, ['boris'], async () => {
    await anna.rotateHotKey()
    await anna.say(chat, 'one')
  })

  reconnect(relay, 'boris')
  await untilAllRead(chat, all, ['one'])
})

it('learns from a member of a closed chat that our other device has changed the hot key', async () => {
  const relay = await testRelay()
  const { phone, tablet, chat } = await phoneTabletAndBoris(relay)
  await missedBy(relay, ['tablet'], async () => {
    for (const _ of [1, 2]) await phone.rotateHotKey()
  })
  // Read the expected key while the phone still runs.
  const key = await phone.service.keys.hotKeys.publicKey(phone.avatar.id)
  // With the phone out of action, Boris is the only other client from which the tablet can learn
  // the key.
  phone.service.wsAdapter.getPoolRouter().halt()
  phone.fuse.blow()

  reconnect(relay, 'tablet')
  await until(async () =>
    expect(await tablet.service.verifier.getPublicKey(chat, phone.did)).toBe(key),
  )
})

it('reunites two members of a closed chat who both changed their hot keys while apart', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  await missedBy(relay, ['anna', 'boris'], async () => {
    // Both write under a key that the other has not seen, and both are two changes behind, so
    // neither side can simply act as the one that is up to date.
    for (const each of all) {
      await each.rotateHotKey()
      await each.rotateHotKey()
      await each.say(chat, each.avatar.name)
    }
  })

  // Only Boris reconnects, yet Anna lacks his keys and his message as well. The catch-up has to
  // work in both directions.
  reconnect(relay, 'boris')
  await untilAllRead(chat, all, ['anna', 'boris'])
})

it('fetches a message that overtook its sender’s key change', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], OPEN)
  const [anna, boris] = all
  await missedBy(relay, ['boris'], () => anna.rotateHotKey())
  await anna.say(chat, 'one')
  await untilQuiet(relay)
  // 'one' did reach Boris, but he cannot accept it without the key change, so nothing is shown.
  expect(await boris.messages(chat)).toEqual([])

  // Only the key change is delivered late. Nobody sends 'one' again, so its arrival must follow
  // from Boris applying that change.
  const change = await anna.db.firstEventOfType(chat, 'K')
  relay.client('boris').send(change!.envelope)
  await untilAllRead(chat, all, ['one'])
})

it('syncs again if an announce overtook the chat key that it was encrypted under', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], OPEN)
  const [anna] = all
  await missedBy(relay, ['boris'], async () => {
    await anna.say(chat, 'one')
    await anna.service.rotateChatKey(chat, 'manual')
  })
  // Anna announces her history under the new chat key, which Boris does not have yet.
  await anna.service.sync!.initiateSync(chat)
  await untilQuiet(relay)

  // The rotation does not carry 'one'. Boris gets the message only if the late key makes him sync
  // once more.
  const rotation = await anna.db.firstEventOfType(chat, 'CK')
  relay.client('boris').send(rotation!.envelope)
  await untilAllRead(chat, all, ['one'])
})

it('tells a chat of a hot key that changed while our join was still waiting', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], OPEN)
  const vera = await ChatClient.named('vera', relay)
  const [, boris] = all
  // Vera's join waits on her own device, because she does not know her inviter's seat yet.
  await missedBy(relay, ['vera'], async () => {
    await boris.admit(vera, chat)
    // The key changes while the join is unfinished on Vera's device, so the chat has to be told of
    // it later.
    await vera.rotateHotKey()
    await vera.say(chat, 'one')
  })
  await untilAllRead(chat, all, ['one'])

  reconnect(relay, 'vera')
  await untilJoined(chat, [...all, vera])
  await vera.say(chat, 'two')
  await untilAllRead(chat, [...all, vera], ['one', 'two'])
  // Readable messages are not enough: the verifiers of the others and of Vera herself must all
  // settle on her new key.
  const key = await vera.service.keys.hotKeys.publicKey(vera.avatar.id)
  for (const { service } of [...all, vera])
    await until(async () => expect(await service.verifier.getPublicKey(chat, vera.did)).toBe(key))
})

it('seats a guest whose invite is signed with a hot key that he has yet to learn of', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna'], OPEN)
  const [anna] = all
  // The change precedes the invite and Boris was not there to see it, so he can learn of the key
  // only by catching up.
  await anna.rotateHotKey()
  const boris = await ChatClient.named('boris', relay)
  await missedBy(relay, ['boris'], () => anna.admit(boris, chat))

  reconnect(relay, 'boris')
  await untilJoined(chat, [anna, boris])
})

it('completes an unsent join after the guest restarts, with the creator offline', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const vera = await ChatClient.named('vera', relay)
  const invitation = await invite(anna.service, anna.avatar, chat, vera.did)
  // The invited Vera counts before she joins: Anna, Boris and Vera make 3. Boris must know of the
  // invite before Anna goes offline, because he alone is left to accept the join.
  await until(async () => expect(await boris.members(chat)).toHaveLength(3))
  anna.fuse.blow()
  // The halt comes before the join, so the join stays on Vera's device and has to survive the
  // restart.
  vera.service.wsAdapter.getPoolRouter().halt()
  await join(vera.service, vera.avatar, invitation)

  await untilJoined(chat, [boris, await vera.restart()])
})

it('gives the new chat key to a guest whose join the remover had not seen', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris', 'mallory'], OPEN)
  const [anna, boris, mallory] = all
  const vera = await ChatClient.named('vera', relay)
  // Anna removes Mallory without knowing of Vera's join, so she cannot have Vera in mind when the
  // chat key changes.
  await missedBy(relay, ['anna'], async () => {
    await boris.admit(vera, chat)
    await untilJoined(chat, [boris, vera])
    await anna.service.removeParticipant(chat, mallory.did)
    await anna.say(chat, 'one')
  })

  reconnect(relay, 'anna')
  await untilAllRead(chat, [anna, boris, vera], ['one'])
  // Mallory was not named in the drop rule, so her empty list is not the result of lost envelopes.
  expect(await mallory.messages(chat)).toEqual([])
})

it('gives the new chat key to a guest whose join no remaining member has seen', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'mallory'], OPEN)
  const [anna, mallory] = all
  const vera = await ChatClient.named('vera', relay)
  await missedBy(relay, ['anna'], async () => {
    await anna.admit(vera, chat)
    // Mallory sees the join but is removed next. Of those who stay, only Vera can then tell Anna
    // about it.
    await untilJoined(chat, [mallory, vera])
    await anna.service.removeParticipant(chat, mallory.did)
    await anna.say(chat, 'one')
  })

  reconnect(relay, 'anna')
  await untilAllRead(chat, [anna, vera], ['one'])
})

it('fetches the messages that found no room while they waited for a new chat key', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], OPEN)
  const [anna] = all
  await missedBy(relay, ['boris'], () => anna.service.rotateChatKey(chat, 'manual'))
  // Ten more than the quarantine holds for one sender. Those without room are gone from Boris's
  // device and must be fetched again after the key arrives.
  const texts = Array.from({ length: QUARANTINE_PER_SENDER_LIMIT + 10 }, (_, at) => `line ${at}`)
  for (const text of texts) await anna.say(chat, text)
  await untilQuiet(relay)

  const rotation = await anna.db.firstEventOfType(chat, 'CK')
  relay.client('boris').send(rotation!.envelope)
  await untilAllRead(chat, all, texts)
})

it('seats a guest whose link was made before the inviter changed her hot key', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], OPEN)
  const [anna] = all
  const vera = await ChatClient.named('vera', relay)
  // The link is made under the old hot key and used after the change, when the members already
  // know the new one.
  const invitation = await invite(anna.service, anna.avatar, chat)
  await anna.rotateHotKey()
  await untilQuiet(relay)

  await join(vera.service, vera.avatar, invitation)
  await untilJoined(chat, [...all, vera])
  await vera.say(chat, 'one')
  await untilAllRead(chat, [...all, vera], ['one'])
})

// The columns are the title, the chat modes, the names of those who change their hot key, and the
// number of removals. The names are searched as text, so 'anna and vera' selects both.
it.each([
  ['of a closed chat', {}],
  ['of an open chat', OPEN],
  ['who changed her hot key since', {}, 'vera'],
  ['who missed a new hot key of the remover', {}, 'anna'],
  ['who missed that and has changed hers, too', {}, 'anna and vera'],
  ['who was invited and removed again since', {}, '', 2],
])(
  'tells a member %s that she was removed in her absence',
  async (_, mode, newHotKeyOf = '', times = 1) => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'boris', 'vera'], mode)
    const [anna, , vera] = all
    await missedBy(relay, ['vera'], async () => {
      if (newHotKeyOf.includes('anna')) await anna.rotateHotKey()
      await anna.service.removeParticipant(chat, vera.did)
      // With `times` = 2 the loop runs once: Vera is removed, invited and removed again, and the
      // last removal must win.
      for (let more = 1; more < times; more++) {
        await anna.service.announceInvitee(chat, { inviteeDid: vera.did })
        await anna.service.removeParticipant(chat, vera.did)
      }
    })
    // Vera changes her key after the loss, still unaware that she has been removed.
    if (newHotKeyOf.includes('vera')) await vera.rotateHotKey()

    reconnect(relay, 'vera')
    await until(async () =>
      expect(await vera.db.getIntroductionByDid(chat, vera.did)).toMatchObject({
        isActive: false,
        leftReason: 'removed',
      }),
    )
  },
)

it('tells a member who missed an earlier new key, too, of her removal once anybody is there', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris', 'carl', 'vera'])
  const [anna, , carl, vera] = all
  // Vera misses the removal of Carl and then her own, so she is more than one step behind.
  await missedBy(relay, ['vera'], async () => {
    await anna.service.removeParticipant(chat, carl.did)
    await anna.service.removeParticipant(chat, vera.did)
  })
  for (const name of ['anna', 'boris', 'carl']) relay.client(name).cut({ outMs: Infinity })
  reconnect(relay, 'vera')
  // For ten minutes of virtual time nobody can answer Vera. Her client must still be able to catch
  // up afterwards.
  await sleep(600_000)

  // This cut replaces the endless one, so Boris returns. Anna, who did the removing, stays away.
  reconnect(relay, 'boris')
  await until(async () =>
    expect(await vera.db.getIntroductionByDid(chat, vera.did)).toMatchObject({
      isActive: false,
      leftReason: 'removed',
    }),
  )
})

it('completes a chat that the user had left before its history came, once they are back', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], OPEN)
  const [anna] = all
  const vera = await ChatClient.named('vera', relay)
  // With an empty `bootstrap` the link brings no history, and the cut below keeps Vera from
  // fetching it before she leaves.
  const link = { ...(await invite(anna.service, anna.avatar, chat)), bootstrap: [] }
  relay.client('vera').cut({ outMs: Infinity })
  await join(vera.service, vera.avatar, link)
  await vera.service.leaveChat(chat)
  relay.client('vera').cut()
  await until(async () => expect(await vera.db.eventsOfTypes(chat, ['G'])).toHaveLength(1))
  await untilQuiet(relay)
  // An event of type 'G' is stored by now, but the chat that she left is still marked as
  // incomplete. Only the rejoin may clear that mark.
  expect(await vera.db.chats.get(chat)).toMatchObject({ assemblyMissing: 'genesis' })

  await rejoin(vera.service, vera.avatar, link)
  await until(async () => expect((await vera.db.chats.get(chat))?.assemblyMissing).toBe(undefined))
})
