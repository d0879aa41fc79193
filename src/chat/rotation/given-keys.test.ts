/*
 * Checks when a chat key that came from another member, not by a rotation event, may be used for
 * writing. A member's made-up keys are put straight into the receiver's request handler, and the
 * receiver's current version is then compared with that of somebody who never got them. Messages
 * serve as a second proof, since nobody else could read a text written under a made-up key.
 * Cutting clients off from the relay sets the order in which keys, rotations and joins arrive.
 */
import { expect, it } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { phoneTabletAndBoris, untilAllRead, untilQuiet } from '@test/support/chat/group'
import { chatWithHostile, inject } from '@test/support/chat/hostile'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { toReceivedEventRow } from '../receive/event-log'
import { exportRawKey, generateChatKey } from '@/keys/epochs/chat-key-records'
import { buildChatKeyGive } from '@/protocol/contact/knock-messages'

const HOUR = 3_600_000

/** Hands a member a chat key as if she had requested it. By default, it is one that nobody else has. */
async function giveKey(
  chat: string,
  from: string,
  to: ChatClient,
  version: number,
  keys?: { meta: CryptoKey; content: CryptoKey },
) {
  // The version is written into the export and need not be the one the key was made for, so a test
  // can pass off an old key as a newer epoch.
  const key = async (type: 'meta' | 'content') =>
    exportRawKey(keys?.[type] ?? (await generateChatKey()), chat, version, type)
  const give = buildChatKeyGive(chat, await key('meta'), await key('content'))
  // A made-up key is stored like any other, so the later checks are about its use. If a gift were
  // refused unnoticed, they would pass for the wrong reason.
  expect(await to.service.chatKeyAsk()!.onGive(from, give)).toBe('taken')
}

/** Hands a member the current key, as if they had requested it. */
async function giveCurrentKey(chat: string, from: ChatClient, to: ChatClient) {
  const { meta, content } = (await from.service.keys.chatKeys.currentEpochForAnswer(chat))!
  await to.service.chatKeyAsk()!.onGive(from.did, buildChatKeyGive(chat, meta, content))
}

const currentVersion = async ({ service }: ChatClient, chat: string) =>
  (await service.keys.chatKeys.getCurrentMetaKey(chat))!.version

// The function in a row gets Boris's own version and returns that of the made-up keys. The older
// one is 2, not 1, because findAnnouncers needs no rotation event for version 1.
it.each([
  ['a newer', () => Date.now() + HOUR],
  ['an older', () => 2],
  ['the same', (own: number) => own],
])('neither writes under a made-up key of %s epoch, nor keeps guests out for it', async (_, of) => {
  const { chat, anna, boris, mallory } = await chatWithHostile()
  await anna.service.rotateChatKey(chat, 'test')
  await until(async () =>
    expect(await currentVersion(boris, chat)).toBe(await currentVersion(anna, chat)),
  )
  const { chatKeys } = boris.service.keys
  const epoch = await chatKeys.currentEpochForAnswer(chat)
  // Of two keys with one version, the one with the greater id used to be preferred.
  for (let count = 0; count < 5; count++)
    await giveKey(chat, mallory.did, boris, of(epochVersion(epoch!.meta)))
  // This compares the exported key texts too, so a swap within the same version would show.
  expect(await chatKeys.currentEpochForAnswer(chat)).toEqual(epoch)
  expect(await boris.service.chatKeyAsk()!.deps.mayGive(chat, anna.did, epoch!)).toBe(true)
  await boris.say(chat, 'Hello')
  await untilAllRead(chat, [anna, boris], ['Hello'])
})

const epochVersion = (text: string) => (JSON.parse(text) as { version: number }).version

it('stops writing under a given key once the member who announced it is removed', async () => {
  const { chat, anna, boris, mallory } = await chatWithHostile()
  const version = Date.now() + HOUR
  await giveKey(chat, mallory.did, boris, version)
  // She leaves all others out, so nobody finds the key in her announcement.
  await inject(boris, await mallory.seal({ T: 'CK', S: mallory.did, nv: version }))
  // The announcement has made the given key usable. Without this check, the test could pass with a
  // key that was never in use.
  expect(await currentVersion(boris, chat)).toBe(version)

  await anna.service.removeParticipant(chat, mallory.did)
  // Anna never got the made-up key, so equal versions mean that Boris has dropped it, although its
  // version lies an hour ahead.
  await until(async () =>
    expect(await currentVersion(boris, chat)).toBe(await currentVersion(anna, chat)),
  )
  await boris.say(chat, 'Alone')
  await untilAllRead(chat, [anna, boris], ['Alone'])
})

it('does not count an announcement that she has forged', async () => {
  const { chat, anna, boris, mallory } = await chatWithHostile()
  const version = Date.now() + HOUR
  // The second DID has no seat, and reviewGivenKeys counts only a removal against an announcer. So
  // it is up to the signature check to stop this event.
  for (const S of [anna.did, 'did:kiv:nobody']) {
    const forged = await mallory.sealUnsigned({ T: 'CK', S, nv: version })
    await boris.db.addRawEvent({
      ...toReceivedEventRow(forged, { T: 'CK', S }),
      materialized: false,
    })
  }
  await giveKey(chat, mallory.did, boris, version)
  expect(await currentVersion(boris, chat)).toBe(1)
})

it('writes under the key that follows a removal, although an earlier rotation is missing', async () => {
  useVirtualTime()
  const { relay, chat, anna, boris, mallory } = await chatWithHostile()
  await untilQuiet(relay)
  relay.client('boris').cut({ outMs: Infinity })
  await mallory.client.service.rotateChatKey(chat, 'test')
  // Anna must have Mallory's rotation first, so that the removal brings a second one, which Boris
  // will get without its predecessor.
  await until(async () => expect(await currentVersion(anna, chat)).toBeGreaterThan(1))
  await anna.service.removeParticipant(chat, mallory.did)
  // She can keep it from him with another event under its id.
  const [missing] = (await anna.db.eventsOfTypes(chat, ['CK'])).sort(
    (a, b) => a.timestamp - b.timestamp,
  )
  await anna.db.rawEvents.delete(missing!.id)

  relay.client('boris').cut()
  await untilQuiet(relay)
  await giveCurrentKey(chat, anna, boris)
  await untilQuiet(relay)
  expect(await currentVersion(boris, chat)).toBe(await currentVersion(anna, chat))
})

it.each([5, 8])(
  'prefers the key that a rotation brings to %i made-up ones of its epoch',
  async (number) => {
    useVirtualTime()
    const { relay, chat, anna, boris, mallory } = await chatWithHostile()
    await untilQuiet(relay)
    relay.client('boris').cut({ outMs: Infinity })
    await anna.service.rotateChatKey(chat, 'test')
    const version = await currentVersion(anna, chat)
    for (let count = 0; count < number; count++) await giveKey(chat, mallory.did, boris, version)
    // The outcome is not checked here: made-up keys count against the room for a given key, but
    // not for one that a rotation brings.
    await giveCurrentKey(chat, anna, boris)
    relay.client('boris').cut()
    await anna.say(chat, 'Tea?')
    await untilAllRead(chat, [boris], ['Tea?'])
    await untilQuiet(relay)
    await boris.say(chat, 'Yes')
    await untilAllRead(chat, [anna, boris], ['Tea?', 'Yes'])
  },
)

it('does not pass a made-up key on to the own devices', async () => {
  useVirtualTime()
  const relay = await testRelay()
  const { phone, tablet, boris, chat } = await phoneTabletAndBoris(relay)
  await giveKey(chat, boris.did, phone, Date.now() + HOUR)
  await phone.service.rotateChatKey(chat, 'test')
  await untilQuiet(relay)
  // Boris only lent his name to the gift and did not store the key, so his version is the true
  // one.
  expect(await currentVersion(tablet, chat)).toBe(await currentVersion(boris, chat))
})

/** Makes Anna remove Boris just as Vera joins with the old key, and waits until Vera reads what follows. */
async function untilLateGuestIsIn(
  { relay, chat, boris }: Awaited<ReturnType<typeof chatWithHostile>>,
  anna: ChatClient,
  giveKeys = async () => {},
) {
  const vera = await ChatClient.named('vera', relay)
  for (const name of ['anna', 'mallory']) relay.client(name).cut({ outMs: Infinity })
  // Anna has to be offline while she admits, removes and writes, so that Vera starts with a key
  // that the removal replaces.
  await until(() => expect(anna.service.wsAdapter.isConnected()).toBe(false))
  await anna.admit(vera, chat)
  await anna.service.removeParticipant(chat, boris.did)
  await giveKeys()
  await anna.say(chat, 'Welcome')
  // Mallory stays cut off and Boris has been removed, so it is Anna who has to repeat the
  // rotation.
  relay.client('anna').cut()
  await untilAllRead(chat, [vera], ['Welcome'])
}

it('repeats a rotation for a late guest with its true keys, not with made-up ones of the same epochs', async () => {
  useVirtualTime()
  const group = await chatWithHostile({ inviteMode: 'closed' })
  const { chat, anna, mallory } = group
  await untilLateGuestIsIn(group, anna, async () => {
    // Both versions are read before the first gift, so the ten made-up pairs fall on Anna's two
    // true epochs, five on each.
    for (const version of [1, await currentVersion(anna, chat)])
      for (let count = 0; count < 5; count++) await giveKey(chat, mallory.did, anna, version)
  })
})

it('sees that a guest has the old key, although a member has given it again as a newer one', async () => {
  useVirtualTime()
  const group = await chatWithHostile({ inviteMode: 'closed' })
  const { chat, anna, mallory } = group
  const { meta, content } = (await anna.service.keys.chatKeys.getSendingPair(chat))!
  const newest = Date.now() + HOUR
  // Keys are tried in groups, newest first, so these keep the true record out of the first group.
  for (let count = 1; count <= 8; count++) await giveKey(chat, mallory.did, anna, newest - count)
  // This version is above those of the eight before it, which end at newest - 1, though the key
  // itself is the old one that Vera will hold.
  await giveKey(chat, mallory.did, anna, newest, { meta: meta.key, content: content.key })
  await untilLateGuestIsIn(group, await anna.restart())
})
