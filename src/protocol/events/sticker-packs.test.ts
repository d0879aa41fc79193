/*
 * Checks that reading a sticker manifest limits its texts: overlong ones are dropped, and the tags
 * are cut to 100.
 */
import { expect, it } from 'vitest'
import { readStickerManifest } from './sticker-packs'

it('drops overlong emoji and search words, which would be kept in rows and copied into messages', () => {
  const long = 'x'.repeat(1_000_000)
  const stickers = [
    { id: 'a', fileId: 'file-a', emoji: '🧑‍🧑‍🧒', tags: ['tea', '', long] },
    { id: 'b', fileId: 'file-b', emoji: long, tags: Array(10_000).fill('tea') },
  ]
  const pack = readStickerManifest({ name: 'Pack', stickers })!
  expect(pack.stickers).toMatchObject([
    { emoji: '🧑‍🧑‍🧒', tags: ['tea'] },
    { tags: Array(100).fill('tea') },
  ])
  // `toMatchObject` ignores additional properties, so the absence of the emoji needs its own
  // check.
  expect(pack.stickers[1]).not.toHaveProperty('emoji')
})
