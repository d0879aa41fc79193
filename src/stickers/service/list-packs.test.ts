/*
 * Checks that `getPack` lists a pack's stickers by its creator's records rather than by its stored
 * row, and that search runs on the resulting list.
 */
import { expect, it } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { ChatDatabase } from '@/storage/database'
import type { StickerPackRow } from '@/storage/schema'
import type { StickerPackDeps } from './deps'
import { getPack, searchStickers } from './list-packs'

const PACK = 'dev:pack:1'
const BODY = { chunks: ['c'], chunkSize: 100, ek: 'key', iv: 'iv', hash: 'h', size: 100 }
const sticker = { thumb: '', w: 0, h: 0, format: 'webp' as const, ...BODY }

it('lists the stickers that the records name, if their files are known and of this pack', async () => {
  const db = new ChatDatabase('list-packs')
  // No record names "gone", so it must vanish despite its complete body. "b" has no file row below
  // and must be served from the body stored here.
  const old = [
    { ...sticker, id: 'stk-old', fileId: 'gone', tags: ['Cats'] },
    { ...sticker, id: 'stk-1', fileId: 'b', emoji: '🙂', tags: ['Cats'] },
  ]
  await db.stickerPacks.add({
    packChatId: PACK,
    name: 'Pack',
    icon: '',
    creatorDid: 'anna',
    stickers: old,
    installedAt: new Date(),
  } as unknown as StickerPackRow) // the other fields do not matter here
  // "secret" belongs to another chat and "huge" is 1 GiB. Both have complete bodies, so nothing
  // but the chat check and the size limit keeps them out.
  await db.fileMetadata.bulkAdd([
    fileRow({ id: 'a', chatId: PACK, ...BODY, width: 300 }),
    fileRow({ id: 'secret', chatId: 'dev:tea:1', ...BODY, ek: 'of another chat' }),
    fileRow({ id: 'huge', chatId: PACK, ...BODY, size: 2 ** 30 }),
  ])
  const record = (key: string, or: unknown, more = {}) => ({ key, state: { or, ...more } })
  // "b" comes before "a" here, but their orders 2 and 1 must turn them round. "on its way" has
  // neither a file row nor a stored sticker, which makes it the one awaited.
  const records = [
    record('b', 2),
    record('on its way', 3),
    record('secret', 0),
    record('huge', 0),
    record('a', 1, { fm: 'svg', em: '⭐', w: 1e9 }),
  ]
  const deps = { db, collectionStickers: async () => [records] } as unknown as StickerPackDeps

  const pack = await getPack(deps, PACK)
  expect(pack).toMatchObject({
    awaitingStickers: 1,
    stickers: [
      { id: 'a', format: 'svg', emoji: '⭐', w: 2048, ek: 'key' },
      { id: 'stk-1', format: 'webp', emoji: '🙂', ek: 'key' },
    ],
  })
  expect(pack!.stickers).toHaveLength(2)
  const found = async (text: string) => (await searchStickers(deps, text)).map(({ id }) => id)
  // The tag comes from the stored row, since the record of "b" has none. "stk-old" has the same
  // tag and would be found too if it were still listed.
  expect(await found('cat')).toEqual(['stk-1'])
  expect(await found('⭐')).toEqual(['a'])
})
