/*
 * Plays out a direct chat whose peer leaves, misses some signals and comes back, and checks what
 * reaches her local database. Each test starts from the same departure, lets Boris react, send a
 * receipt or pin while Anna is out, and then has her return. What differs is the state of his side
 * at that moment: connection, restart, sharing setting, or a second tab with its own keys.
 * Assertions on something absent come after the relay has gone quiet, since a late event could
 * otherwise slip past them.
 */
import { beforeEach, expect, it } from 'vitest'
import { KeyStore } from '@/keys/sealed/key-store'
import type { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilAllRead, untilQuiet } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'

beforeEach(useVirtualTime)

/** Creates a direct chat in which Anna has left a message unread by Boris, and then the chat. */
async function chatLeftByAnna() {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], { chatType: 'direct' })
  const [anna, boris] = all
  const id = await anna.say(chat, 'Tea?')
  await untilAllRead(chat, all, ['Tea?'])
  await anna.service.leaveChat(chat)
  // Boris must have applied her exit first, or what he sends next would not count as missed.
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  return { relay, chat, anna, boris, id }
}

/** Returns the reactions and pins that a person sees in the chat, and who has read its messages. */
async function shownTo({ db }: ChatClient, chat: string) {
  const [reactions, receipts, pins] = await Promise.all([
    db.getReactionsForChat(chat),
    db.getReceiptsForChat(chat),
    db.collectionValues.where({ chatId: chat }).toArray(),
  ])
  // Nothing is deduplicated here, so a second receipt row from the same person would fail the
  // exact comparisons below.
  return {
    reactions: reactions.map(({ emoji }) => emoji),
    readers: receipts.map(({ senderDid }) => senderDid),
    pinned: pins.map(({ pointer }) => pointer?.i),
  }
}

it.each(['connected', 'away', 'closed'])(
  'brings a returned peer the reactions, receipts and pins of somebody who is %s at that moment',
  async (state) => {
    const { relay, chat, anna, boris, id } = await chatLeftByAnna()
    const { collections, reactionService, readReceiptService } = boris.service
    await readReceiptService.sendSeen([id], chat)
    await reactionService.addReaction(chat, id, '😡')
    await reactionService.removeReaction(chat, id, '😡')
    await reactionService.addReaction(chat, id, '❤️')
    const body = { t: { y: 'message', i: id }, s: { t: Date.now() * 1000 } }
    const pin = { owner: anna.did, name: 'pins', key: `msg:${id}`, body }
    await collections.write(chat, pin, { now: true })
    // The withdrawn 😡 must leave no trace: only ❤️ is expected, on his side now and on hers later.
    const all = { reactions: ['❤️'], readers: [boris.did], pinned: [id] }
    await until(async () => expect(await shownTo(boris, chat)).toEqual(all))
    await untilQuiet(relay)
    // Her empty lists prove that whatever she sees after returning comes from the repeat, not from
    // the first sending.
    expect(await shownTo(anna, chat)).toEqual({ reactions: [], readers: [], pinned: [] })

    if (state !== 'connected') relay.client('boris').cut({ outMs: 1e9 })
    await anna.service.returnToChat(chat)
    await untilQuiet(relay)
    // After a restart only the stored `missedByPeerSince` can tell him that something is still
    // owed.
    if (state === 'closed') await boris.restart()
    relay.client('boris').cut({ outMs: 0 })
    await until(async () => expect(await shownTo(anna, chat)).toEqual(all))
    // The mark is cleared last, after signals and pins, so its absence shows that the repeat ran
    // to its end.
    await until(async () =>
      expect((await boris.db.chats.get(chat))?.missedByPeerSince).toBeUndefined(),
    )
  },
)

it('keeps receipts to the user who has stopped sharing them before the peer returns', async () => {
  const { relay, chat, anna, boris, id } = await chatLeftByAnna()
  const { ports, reactionService, readReceiptService } = boris.service
  await readReceiptService.sendSeen([id], chat)
  await reactionService.addReaction(chat, id, '❤️')
  // The receipt must exist before sharing is turned off, or its absence at the end would prove
  // nothing.
  await until(async () => expect((await shownTo(boris, chat)).readers).toEqual([boris.did]))
  ports.identity.settings = () => ({ shareReadReceipts: false })
  await anna.service.returnToChat(chat)
  // The reaction's arrival shows that the repeat took place and left out just the receipt.
  await until(async () => expect((await shownTo(anna, chat)).reactions).toEqual(['❤️']))
  await untilQuiet(relay)
  expect((await shownTo(anna, chat)).readers).toEqual([])
})

it.each(['open', 'locked'])(
  'repeats each reaction and receipt once, although the user has another tab, whose keys are %s',
  async (keys) => {
    const { relay, chat, anna, boris, id } = await chatLeftByAnna()
    const { reactionService, readReceiptService } = boris.service
    await readReceiptService.sendSeen([id], chat)
    await reactionService.addReaction(chat, id, '❤️')
    await until(async () => expect((await shownTo(boris, chat)).readers).toEqual([boris.did]))
    // Holds `false` when the keys stay open, otherwise the function that unlocks the first tab
    // later.
    const unlock = keys === 'locked' && (await boris.lockKeys())
    const tab = await boris.tab('tab', relay, new KeyStore())
    if (unlock) await tab.service.keys.coldKeys.unlock!(boris.avatar.id, 'tulip')
    tab.service.subscribeAndSyncChats([chat])

    await anna.service.returnToChat(chat)
    const all = { reactions: ['❤️'], readers: [boris.did], pinned: [] }
    await until(async () => expect(await shownTo(anna, chat)).toEqual(all))
    // The first tab's waiting call can now proceed, and must find nothing left to repeat.
    if (unlock) await unlock()
    await untilQuiet(relay)
    // The first of each was sent while she was out.
    for (const type of ['RC', 'RR'])
      expect(await boris.db.eventsOfTypes(chat, [type])).toHaveLength(2)
  },
)
