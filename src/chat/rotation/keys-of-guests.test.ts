/*
 * Plays out, with simulated clients at one relay, who gets which chat key when a guest comes by a
 * link older than that key. The scenarios start from one open group and then remove people, close
 * the chat or cut connections in a set order, so that some device acts on outdated knowledge. The
 * outcome shows in the versions of the clients' current keys and in the messages that others
 * manage to read.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { untilAllRead, untilJoined, untilQuiet } from '@test/support/chat/group'
import { invite, join, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import { askForChatKey, chatKeyAsk } from './key-requests'

/** Creates an open group of Anna, Boris and Gleb. Vera has a link to it that will be older than its key. */
async function openGroup() {
  useVirtualTime()
  const relay = await testRelay()
  const open = async (name: string) => (await ChatClient.named(name, relay)).openMailbox(relay)
  const [anna, boris, gleb] = [await open('anna'), await open('boris'), await open('gleb')]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  const link = await invite(anna.service, anna.avatar, chat)
  for (const guest of [boris, gleb]) await join(guest.service, guest.avatar, link)
  await untilJoined(chat, [anna, boris, gleb])
  // Vera is connected but has not joined. The link is made before any removal, so the key that
  // follows a removal makes it outdated.
  return { relay, chat, anna, boris, gleb, vera: await open('vera'), link }
}

async function requestKey({ service }: ChatClient, chat: string): Promise<void> {
  chatKeyAsk(service)!.allowNow(chat)
  askForChatKey(service, chat)
  await sleep(500)
}

const keyVersion = async ({ service }: ChatClient, chat: string) =>
  (await service.keys.chatKeys.getCurrentMetaKey(chat))?.version

it('gives no key to a guest of a closed group before a member who returns has heard of the closing', async () => {
  const { relay, chat, anna, boris, gleb, vera, link } = await openGroup()
  // Boris leaves before the removal and the closing, so he has seen neither when he returns.
  await boris.service.leaveChat(chat)
  await untilQuiet(relay)
  await anna.service.removeParticipant(chat, gleb.did)
  await anna.service.setChatInviteMode(chat, 'closed')
  await untilQuiet(relay)
  await join(vera.service, vera.avatar, link)
  await rejoin(boris.service, boris.avatar, link)
  boris.service.subscribeAndSyncChats([chat])
  await untilQuiet(relay)
  const outdated = await keyVersion(vera, chat)

  // An invite made out to Boris lets him back into the closed chat. He gets the key ahead of the
  // history, while Vera may still look like a member to him. Her five requests take 5 × 500 ms =
  // 2.5 s, far less than the 30 s of `HISTORY_WAIT_MS` for which `mayBeRefused` can hold him back.
  const personal = await invite(anna.service, anna.avatar, chat, boris.did)
  await rejoin(boris.service, boris.avatar, personal)
  for (let times = 0; times < 5; times++) await requestKey(vera, chat)
  await anna.say(chat, 'Among us')
  // That Boris reads this shows that he has the present key and could have given it away.
  await untilAllRead(chat, [boris], ['Among us'])
  await untilQuiet(relay)
  expect(await keyVersion(vera, chat)).toBe(outdated)
})

it('gives a new key at once to somebody who returns by an older link, although its maker is away', async () => {
  const { relay, chat, anna, boris, gleb, vera, link } = await openGroup()
  await join(vera.service, vera.avatar, link)
  await untilJoined(chat, [anna, boris, gleb, vera])
  await boris.service.leaveChat(chat)
  await untilQuiet(relay)
  await anna.service.removeParticipant(chat, gleb.did)
  // Vera must hold the new key before Anna is cut off, as she is then the one who can pass it on
  // to Boris.
  await until(async () => expect(await keyVersion(vera, chat)).toBe(await keyVersion(anna, chat)))
  relay.client('anna').cut({ outMs: Infinity })
  const start = Date.now()
  await rejoin(boris.service, boris.avatar, link)
  await until(async () => expect(await keyVersion(boris, chat)).toBe(await keyVersion(vera, chat)))
  // The limit is below the 30 s of `HISTORY_WAIT_MS`: if Vera held the key back for that long, the
  // test would fail.
  expect(Date.now() - start).toBeLessThan(20_000)
})

it('gives the key soon to a newcomer with an older link, although whoever had been removed is back', async () => {
  const { relay, chat, anna, gleb, vera, link } = await openGroup()
  await anna.service.removeParticipant(chat, gleb.did)
  await rejoin(gleb.service, gleb.avatar, link)
  await untilQuiet(relay)
  const start = Date.now()
  // She learns who the members are only from their answers.
  await join(vera.service, vera.avatar, { ...link, bootstrap: [] })
  await until(async () => expect(await keyVersion(vera, chat)).toBe(await keyVersion(anna, chat)))
  await untilJoined(chat, [anna, vera])
  expect(Date.now() - start).toBeLessThan(15_000)
})

it('replaces the key that a member has given to a guest before hearing that the group was closed', async () => {
  const { relay, chat, anna, boris, gleb, vera, link } = await openGroup()
  await anna.service.removeParticipant(chat, gleb.did)
  // After 60 s Boris's key is older than the 30 s of `HISTORY_WAIT_MS`, so `mayBeRefused` no
  // longer makes him hesitate to answer Vera.
  await sleep(60_000)
  relay.client('boris').cut({ outMs: Infinity })
  await anna.service.setChatInviteMode(chat, 'closed')
  await untilQuiet(relay)
  // Anna goes before Boris comes back, or he could hear of the closing from her.
  relay.client('anna').cut({ outMs: Infinity })
  relay.client('boris').cut()
  await join(vera.service, vera.avatar, link)
  const given = await keyVersion(boris, chat)
  await until(async () => {
    await requestKey(vera, chat)
    expect(await keyVersion(vera, chat)).toBe(given)
  })

  // Now Boris can learn of the closing. Vera turns out to be no member, and `replaceKeyOfRefused`
  // finds her among those to whom he gave the key, so a higher version must follow.
  relay.client('anna').cut()
  await until(async () => expect(await keyVersion(anna, chat)).toBeGreaterThan(given!))
  await anna.say(chat, 'Among us')
  await untilAllRead(chat, [boris], ['Among us'])
  for (let times = 0; times < 5; times++) await requestKey(vera, chat)
  expect(await keyVersion(vera, chat)).toBe(given)
})

it.each([0, 40])(
  'gives the key to whoever comes by an older link after two devices removed somebody %i ms apart',
  async (gapMs) => {
    const { relay, chat, anna, boris, gleb, vera, link } = await openGroup()
    const phone = await (await anna.device('phone', relay)).openMailbox(relay)
    await join(phone.service, phone.avatar, link)
    await untilJoined(chat, [anna, boris, gleb, phone])
    await untilQuiet(relay)
    // Each device sends its removal before it hears of the other one, and only then replaces the key.
    const endDelay = relay.rule({ type: 'envelope' }, { delay: 300 })
    // Holds back the first epoch of each device by 100 ms. With the second removal 0 or 40 ms
    // after the first and envelopes delayed by 300 ms, both devices prepare a key before either
    // hears of the other. The bound original then does the real work, and later calls are not held
    // back.
    for (const { service } of [anna, phone]) {
      const { chatKeys } = service.keys
      const prepareEpoch = chatKeys.prepareEpoch.bind(chatKeys)
      vi.spyOn(chatKeys, 'prepareEpoch').mockImplementationOnce((id) =>
        sleep(100).then(() => prepareEpoch(id)),
      )
    }
    await Promise.all([
      anna.service.removeParticipant(chat, gleb.did),
      sleep(gapMs).then(() => phone.service.removeParticipant(chat, gleb.did)),
    ])
    await untilQuiet(relay)
    endDelay()

    await join(vera.service, vera.avatar, link)
    await rejoin(gleb.service, gleb.avatar, link)
    await boris.say(chat, 'Welcome')
    await untilAllRead(chat, [vera, gleb], ['Welcome'])
    await gleb.say(chat, 'Thanks')
    await untilAllRead(chat, [anna, phone, boris, vera, gleb], ['Welcome', 'Thanks'])
    await anna.service.removeParticipant(chat, gleb.did)
    // Gleb himself has to learn of his removal: of four people, Anna and her phone counting as
    // one, three remain.
    await until(async () => expect(await gleb.members(chat)).toHaveLength(3))
  },
)
