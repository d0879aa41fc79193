import type { StickerMeta } from '@/protocol/types'
import type { Bot } from '../bot'

/** What a hostile sticker is made of: the sound one, and the chat that it is sent to. */
interface Sticker {
  meta: StickerMeta
  chatId: string
  bot: Bot
}

export type Spoil = (sticker: Sticker) => StickerMeta | Promise<StickerMeta>

interface Manifest {
  stickers: Record<string, unknown>[]
}

/** The invites in `meta` were built by this process, so their manifest has this shape. */
const manifestOf = ({ pi }: StickerMeta): Manifest => pi?.['manifest'] as Manifest

const withStickers = (
  { pi, ...meta }: StickerMeta,
  stickers: (sticker: Record<string, unknown>) => object,
  more: object = {},
): StickerMeta => {
  const manifest = manifestOf({ ...meta, pi: pi ?? {} })
  return {
    ...meta,
    pi: { ...pi, manifest: { ...manifest, stickers: manifest.stickers.map(stickers) }, ...more },
  }
}

/** The ways in which the sticker bot can lie, by the name of the fault. */
export const SPOILS = {
  /** The invite says nothing about the pack, which then has to arrive with the chat's history. */
  bare: ({ meta: { pi, ...meta } }) => ({
    ...meta,
    pi: { ...pi, manifest: undefined, fileMetadata: undefined },
  }),

  /** The invite names the ordinary chat that it is sent to, with a key that would become current. */
  'ordinary-chat': ({ meta, chatId }) => {
    const rename = (key: unknown) =>
      JSON.stringify({ ...(JSON.parse(String(key)) as object), chatId, version: 99 })
    const { key, metaKey } = meta.pi ?? {}
    return {
      ...meta,
      pk: chatId,
      pi: { ...meta.pi, chatId, key: rename(key), metaKey: rename(metaKey) },
    }
  },

  /** The pack lists a file of the chat that it is sent to. */
  'foreign-file': async ({ meta, chatId, bot }) => {
    const [file] = await bot.service.db.fileMetadata.where({ chatId }).toArray()
    return withStickers(meta, (sticker) => ({ ...sticker, fileId: file?.id ?? 'none' }))
  },

  'wrong-types': ({ meta }) =>
    withStickers(
      meta,
      (sticker) => ({ ...sticker, id: 5, thumb: { a: 1 }, w: 'wide', chunks: 'none', size: -1 }),
      { fileMetadata: { length: 3 } },
    ),

  huge: ({ meta }) =>
    withStickers(meta, (sticker) => ({ ...sticker, size: 2 ** 40, w: 1e6, h: 1e6 }), {
      fileMetadata: undefined,
    }),
} satisfies Record<string, Spoil>

export type StickerFault = 'silent' | keyof typeof SPOILS

export const STICKER_FAULTS = ['silent', ...Object.keys(SPOILS)] as StickerFault[]
