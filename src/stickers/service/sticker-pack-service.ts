import type { StickerPackRow } from '@/storage/schema'
import { isPackChat } from '../pack-chats'
import type { StickerPackDeps } from './deps'
import { createPack, updatePack } from './edit-pack'
import {
  handleStickerPackManifest,
  installAnnouncedPack,
  installPackFromInvite,
  uninstallPack,
} from './install-pack'
import { findSticker, getInstalledPacks, getPack, searchStickers } from './list-packs'
import { publishOwnPackRecords, retryPendingManifests } from './publish-pack'
import { buildPackInvite, buildStickerMeta } from './share-pack'
import { prefetchPackStickers, ensureStickerFileMetadata } from './sticker-files'

export { MAX_PACK_STICKERS } from './edit-pack'
export type * from './types'

/** Creates, edits, installs, shares and lists sticker packs. A thin facade. */
export class StickerPackService {
  constructor(private readonly deps: StickerPackDeps) {}

  readonly createPack = this.#method(createPack)
  readonly updatePack = this.#method(updatePack)
  /** Throws a `PackInstallRefusal` if the invite cannot be used. */
  readonly installPackFromInvite = this.#method(installPackFromInvite)
  readonly installAnnouncedPack = this.#method(installAnnouncedPack)
  readonly uninstallPack = this.#method(uninstallPack)
  readonly buildPackInvite = this.#method(buildPackInvite)
  readonly buildStickerMeta = this.#method(buildStickerMeta)

  readonly getInstalledPacks = this.#method(getInstalledPacks)
  readonly getPack = this.#method(getPack)
  readonly findSticker = this.#method(findSticker)
  readonly searchStickers = this.#method(searchStickers)

  readonly handleStickerPackManifest = this.#method(handleStickerPackManifest)
  readonly retryPendingManifests = this.#method(retryPendingManifests)

  /** Whether the pack is installed. Reads only its key, since packs can be large. */
  async hasPack(packChatId: string): Promise<boolean> {
    const { deps } = this
    if (await deps.db.stickerPacks.where({ packChatId }).count()) return true
    if (!deps.installedPacks) return false
    // A pack that was just joined is missing from the node's chat list for a moment.
    if (isPackChat(packChatId)) return true
    return (await deps.installedPacks()).some((pack) => pack.packChatId === packChatId)
  }

  /** Whether the current identity created the pack, and so may edit it. */
  isPackCreator({ creatorDid }: Pick<StickerPackRow, 'creatorDid'>): boolean {
    return Boolean(creatorDid) && creatorDid === this.deps.getCurrentDid()
  }

  /** Completes what an earlier session could not, and downloads what is missing. */
  async repairInstalledPacks(): Promise<void> {
    const { deps } = this
    const rows: StickerPackRow[] = []
    for (const row of await deps.db.stickerPacks.toArray()) {
      const { kind, isLeft } = await deps.packChatFacts(row.packChatId)
      if (kind === 'other' || isLeft) await uninstallPack(deps, row.packChatId)
      else rows.push(row)
    }
    await ensureStickerFileMetadata(deps, rows)
    for (const row of rows) await publishOwnPackRecords(deps, row)
    prefetchPackStickers(deps, rows).catch((error: unknown) =>
      console.warn('[StickerPackService] Prefetch failed:', error),
    )
  }

  #method<Args extends unknown[], Result>(
    work: (deps: StickerPackDeps, ...args: Args) => Result,
  ): (...args: Args) => Result {
    return (...args) => work(this.deps, ...args)
  }
}
