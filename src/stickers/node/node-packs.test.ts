/*
 * Checks how a local node's packs are merged into one list and how their stickers are cached,
 * using plain functions in place of the node.
 */
import { expect, it, vi } from 'vitest'
import type { StickerPackRow } from '@/storage/schema'
import type { StickerRecord } from '../service/deps'
import { nodeInstalledPacks } from './installed-packs'
import { nodePackStickers } from './pack-stickers'

it("adds the node's and the account's packs to the device's own, and leaves out left ones", async () => {
  // Has no `installedAt`, which tells the device's own rows from entries built out of chats.
  const row = (packChatId: string) => ({ packChatId }) as StickerPackRow
  const chat = (id: string, more = {}) => ({ id, title: id, isStickerPack: false, ...more })
  const packs = await nodeInstalledPacks({
    chats: async () => [
      chat('local', { isStickerPack: true }),
      chat('left', { isStickerPack: true, leftAt: new Date() }),
      chat('marked', { isStickerPack: true, lastActivity: new Date(7) }),
      chat('owned'),
      chat('tea'),
    ],
    // "left" has a row here and is still omitted, while "local" is also a chat and must appear
    // only once.
    local: async () => [row('left'), row('local')],
    // This chat is not marked as a pack and counts only through this map. Its 5400 µs round to 5
    // ms.
    owned: () => new Map([['owned', 5400]]),
  })
  expect(packs.map(({ packChatId, installedAt }) => [packChatId, installedAt?.getTime()])).toEqual([
    ['local', undefined],
    ['marked', 7],
    ['owned', 5],
  ])
})

it('shares one read of a pack until its watch delivers, and reads again after a write', async () => {
  // Keeps the callback of each watch, so that the test decides when values arrive.
  const deliver: ((values: StickerRecord[]) => void)[] = []
  const stop = vi.fn<() => void>()
  const read = vi.fn<() => Promise<StickerRecord[]>>(async () => [{ key: 'read', state: {} }])
  const cache = nodePackStickers({
    watch: (_chat, _owner, onValues) => {
      deliver.push(onValues)
      return stop
    },
    read,
  })
  // The second call comes before the first read has settled and shares its promise.
  await Promise.all([cache.values('pack', 'anna'), cache.values('pack', 'anna')])
  expect(read).toHaveBeenCalledOnce()
  deliver[0]!([{ key: 'watched', state: {} }])
  expect(await cache.values('pack', 'anna')).toMatchObject([{ key: 'watched' }])
  // Drops the entry and its watched values. The next call opens a new watch, which has delivered
  // nothing yet, and therefore reads again.
  cache.written('pack')
  expect(stop).toHaveBeenCalledOnce()
  expect(await cache.values('pack', 'anna')).toMatchObject([{ key: 'read' }])
})
