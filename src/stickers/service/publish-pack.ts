/*
 * Sends a pack's content to its chat by two roads, a manifest event and collection records, of
 * which either may be missing. `publishPack` serves new packs and edits, and
 * `retryPendingManifests` calls it again for rows that still have a `pendingManifest`.
 * `publishOwnPackRecords` takes the second half alone, for a pack of the user's own that has no
 * records.
 */
import { buildStickerPackEnvelope } from '@/protocol/events/builders'
import {
  type StickerDefinition,
  type StickerPackManifest,
  writeStickerManifest,
} from '@/protocol/events/sticker-packs'
import type { StickerPackRow } from '@/storage/schema'
import { NoPackPublishRoadError } from '../errors'
import { writeStickerRecords } from '../sticker-records'
import type { StickerPackDeps } from './deps'

type Deps = Pick<StickerPackDeps, 'collectionWriter' | 'sendEnvelope'>

/** Publishes a pack to the members of its chat: first its manifest, then a record for each sticker. */
export async function publishPack(
  deps: Deps,
  { packChatId, creatorDid }: Pick<StickerPackRow, 'creatorDid' | 'packChatId'>,
  content: StickerPackManifest,
  previousFileIds: readonly string[] = [],
): Promise<void> {
  const manifest = writeStickerManifest(content)
  // Without `sendEnvelope` this step is skipped and the records alone carry the pack. If sending
  // fails, no records are written.
  await deps.sendEnvelope?.(buildStickerPackEnvelope(creatorDid, manifest), packChatId)
  await publishStickerRecords(deps, packChatId, content.stickers, previousFileIds)
}

export async function publishStickerRecords(
  { collectionWriter, sendEnvelope }: Deps,
  packChatId: string,
  stickers: readonly StickerDefinition[],
  previousFileIds?: readonly string[],
): Promise<void> {
  if (collectionWriter)
    return writeStickerRecords(collectionWriter, packChatId, stickers, previousFileIds)
  // Reached without a writer. If events can be sent, the manifest has to do and this returns
  // quietly; with neither road, nothing could be published.
  if (!sendEnvelope)
    throw new NoPackPublishRoadError(
      'набор наклеек: записывать набор нечем — ни манифестной дороги, ни записей коллекции',
    )
}

/** Publishes the packs and edits that could not be published, or only in part. */
export async function retryPendingManifests(deps: StickerPackDeps): Promise<void> {
  const { db } = deps
  for (const row of await db.stickerPacks.toArray()) {
    const { packChatId: chatId, creatorDid, name, pendingManifest } = row
    if (!pendingManifest) continue
    try {
      // The records already out tell what to replace, as an interrupted edit may have written some
      // that the row does not list.
      const [records = []] =
        (await deps.collectionStickers?.([{ chatId, owner: creatorDid }])) ?? []
      const previous = records.map(({ key }) => key)
      await publishPack(deps, row, pendingManifest, previous)
      await db.stickerPacks.update(chatId, { pendingManifest: undefined })
      console.log('[StickerPackService] Retried manifest for', name)
    } catch (error) {
      // Caught for each pack, so that one failure does not hold up the rest. The mark stays, and a
      // later call tries again.
      console.warn('[StickerPackService] A pack has to wait to be published:', error)
    }
  }
}

/** Publishes the records of a pack from before there were any. */
export async function publishOwnPackRecords(
  deps: StickerPackDeps,
  { packChatId, creatorDid, name, stickers }: StickerPackRow,
): Promise<void> {
  // `creatorDid` is empty for a pack installed from an invite until its manifest arrives.
  if (!deps.collectionStickers || !deps.collectionWriter || !creatorDid) return
  try {
    if ((await deps.getDidIn(packChatId)) !== creatorDid) return
    const [records] = await deps.collectionStickers([{ chatId: packChatId, owner: creatorDid }])
    // Existing records end the work here, so calling this again does not write them twice.
    if (records?.length) return
    await publishStickerRecords(deps, packChatId, stickers)
    console.log('[StickerPackService] Набор объявлен записями коллекции:', name)
  } catch (error) {
    console.warn(`[StickerPackService] Набор «${name}» записями не объявлен:`, error)
  }
}
