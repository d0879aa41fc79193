/*
 * Tests how a chat known only by an empty row is completed from its genesis and its creator's
 * join. Boris's sync is a fake that only counts requests, so events reach him solely through
 * `ingestBootstrapEnvelopes`. The first test covers the retry pauses, completion in two steps and
 * resuming; the second covers the events that must be refused.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { Author } from '@test/support/chat/chat'
import { Writer } from '@test/support/chat/writer'
import { fakeSync } from '@test/support/fakes/chat-ports'
import { BOOTSTRAP_ENVELOPE_MAX_CHARS, resumeAssembly } from './assembly'
import { newChatRow } from '@/storage/new-chat-row'

let anna: Author
let boris: Writer
const initiateSync = vi.fn(async () => {})

beforeEach(async () => {
  initiateSync.mockClear()
  anna = await Author.named('Anna')
  boris = await Writer.named('boris')
  boris.service.sync = fakeSync({ initiateSync })
})

/** Founds a chat of which Boris has only an empty row and no events. */
async function foundedChat(ft?: unknown) {
  const features = ft as { reactions?: boolean }
  const { chatId, genesis } = await anna.found({ features })
  // Without a row `ensureChatAssembled` returns at once and requests nothing.
  await boris.db.chats.put(newChatRow(chatId))
  return { chatId, genesis, join: await anna.join(chatId, 1) }
}

const item = (type: 'G' | 'J', envelope: unknown) => ({ type, envelope: JSON.stringify(envelope) })

it('assembles a chat from its first events, and requests missing ones with backoff', async () => {
  const { service, db } = boris
  const { chatId, genesis, join } = await foundedChat({ reactions: false })
  // Only the date is faked. Real timers keep running, so asynchronous storage work can still
  // finish.
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    await service.ensureChatAssembled(chatId)
    expect(await db.chats.get(chatId)).toMatchObject({ assemblyMissing: 'genesis' })
    // Seconds to wait, and the total of requests afterwards. The call above made the first one at
    // 0 s and set a pause of 10 s. At 9 s nothing happens, at 11 s the second follows with a pause
    // of 20 s, at 30 s nothing, at 32 s the third with 40 s. At 331 s the fourth sets 80 s, so 333
    // s is too early.
    for (const [wait, times] of [
      [9, 1],
      [2, 2],
      [19, 2],
      [2, 3],
      [299, 4],
      [2, 4],
    ] as const) {
      // prettier-ignore
      vi.setSystemTime(Date.now() + wait * 1000)
      await service.ensureChatAssembled(chatId)
      expect(initiateSync).toHaveBeenCalledTimes(times)
    }
  } finally {
    vi.useRealTimers()
  }

  expect(await service.ingestBootstrapEnvelopes(chatId, [item('G', genesis)])).toBe(1)
  expect(await service.ingestBootstrapEnvelopes(chatId, [item('J', join)])).toBe(1)
  // An event whose id is already stored is skipped and not counted.
  expect(await service.ingestBootstrapEnvelopes(chatId, [item('G', genesis)])).toBe(0)
  const chat = await db.chats.get(chatId)
  expect(chat).toMatchObject({
    type: 'group',
    encryptionMode: 'basic',
    promises: { readReceipts: true, reactions: false },
  })
  expect(chat).not.toHaveProperty('assemblyMissing')
  expect(await db.getActiveIntroductions(chatId)).toMatchObject([{ avatarDid: anna.did }])

  // As if the page had closed after the events were applied.
  await db.chats.update(chatId, { assemblyMissing: 'genesis' })
  // The genesis and the creator's seat are stored, so only the stale mark has to go.
  await resumeAssembly(service)
  expect(await db.chats.get(chatId)).not.toHaveProperty('assemblyMissing')

  // A chat that the user has left is not assembled any further.
  await db.chatIntroductions.clear()
  // With the seats cleared the creator's join would count as missing, but a chat being left is
  // skipped before that check.
  await db.chats.update(chatId, { participation: { state: 'leaving', since: Date.now() } })
  await service.ensureChatAssembled(chatId)
  expect(await db.chats.get(chatId)).not.toHaveProperty('assemblyMissing')
})

it('accepts only bootstrap events that pass verification', async () => {
  const { chatId, genesis, join } = await foundedChat()
  const [other, eve] = [await foundedChat(), await Author.named('Eve')]
  const unproven = await anna.join(chatId, 1, { proof: false })
  // Each entry fails on its own: a genesis relabelled for this chat, one from another chat, a join
  // passed as a genesis, a join without proof, one with a payload made with Eve's key, unreadable
  // text, and text one character over the limit.
  const refused = [
    item('G', { ...other.genesis, c: chatId }),
    item('G', other.genesis),
    item('G', join),
    item('J', unproven),
    item('J', { ...join, e: (await anna.join(chatId, 1, { key: eve.hot })).e.slice(4) }),
    { type: 'J', envelope: 'no envelope' },
    { type: 'J', envelope: ' '.repeat(BOOTSTRAP_ENVELOPE_MAX_CHARS + 1) },
  ] as const
  expect(await boris.service.ingestBootstrapEnvelopes(chatId, refused)).toBe(0)
  expect(await boris.db.rawEvents.count()).toBe(0)
  // The refused entries do not stop the loop, and the join may precede the genesis because each
  // event is verified by itself.
  const rest = [...refused, item('J', join), item('G', genesis)]
  expect(await boris.service.ingestBootstrapEnvelopes(chatId, rest)).toBe(2)
  expect(await boris.db.chats.get(chatId)).not.toHaveProperty('assemblyMissing')
})
