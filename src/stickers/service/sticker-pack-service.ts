import type { PackInvite, StickerDefinition } from '@/protocol/events/sticker-packs'
import type { StickerMeta } from '@/protocol/types'
import type { StickerPackRow } from '@/storage/schema'
import type { StickerLookupRefusal } from '../errors'

export const MAX_PACK_STICKERS = 50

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
  onProgress?: PackProgress
}

export interface PackEdit {
  packChatId: string
  name: string
  keepStickerIds: readonly string[]
  newStickers: readonly SqueezedSticker[]
  onProgress?: PackProgress
}

export type StickerLookup =
  | { ok: true; def: StickerDefinition }
  | ({ ok: false } & StickerLookupRefusal)

/** Creates, edits, installs and lists sticker packs. */
export interface StickerPackService {
  createPack(pack: NewPack): Promise<{ packChatId: string; pack: InstalledPack }>
  updatePack(edit: PackEdit): Promise<InstalledPack>
  buildPackInvite(packChatId: string): Promise<PackInvite | undefined>
  buildStickerMeta(packChatId: string, stickerId: string, invite?: PackInvite): Promise<StickerMeta>
  /** Throws a `PackInstallRefusal` if the invite cannot be used. */
  installPackFromInvite(invite: PackInvite): Promise<void>
  getInstalledPacks(): Promise<InstalledPack[]>
  getPack(packChatId: string): Promise<InstalledPack | undefined>
  /** Whether the pack is installed. Reads its key only: packs can be large. */
  hasPack(packChatId: string): Promise<boolean>
  findSticker(packChatId: string, stickerId: string): Promise<StickerLookup>
  searchStickers(text: string): Promise<(StickerDefinition & { packChatId: string })[]>
  uninstallPack(packChatId: string): Promise<void>
  /** Whether the current identity created the pack, and so may edit it. */
  isPackCreator(pack: Pick<StickerPackRow, 'creatorDid'>): boolean
}
