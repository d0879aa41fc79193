import type { StickerDefinition } from '@/protocol/events/sticker-packs'
import type { StickerPackRow } from '@/storage/schema'
import type { StickerLookupRefusal } from '../errors'

/** A pack as the screens receive it. */
export interface InstalledPack extends StickerPackRow {
  /** How many of the pack's stickers are left out, because their files are not known here yet. */
  awaitingStickers?: number
}

/** A picture that was turned into a sticker. */
export interface SqueezedSticker {
  webpBlob: Blob
  thumbBase64: string
  width: number
  height: number
}

export type PackPhase = 'processing' | 'uploading' | 'publishing'
export type PackProgress = (phase: PackPhase, done: number, total: number) => void

export interface NewPack {
  name: string
  stickers: readonly SqueezedSticker[]
  poolSlug: string
  creatorAvatarId: string
  onProgress?: PackProgress | undefined
}

export interface PackEdit {
  packChatId: string
  name: string
  keepStickerIds: readonly string[]
  newStickers: readonly SqueezedSticker[]
  /** The pack that the user has edited. What another device has changed since then is kept. */
  edited?: InstalledPack
  onProgress?: PackProgress | undefined
}

export type StickerLookup =
  | { ok: true; def: StickerDefinition }
  | ({ ok: false } & StickerLookupRefusal)
