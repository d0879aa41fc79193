/*
 * Creates sticker packs and edits those of which the user is the creator. Both paths upload the
 * pictures one after another into the pack's own chat, build a manifest from the resulting
 * definitions, mark the pack's row with it as `pendingManifest`, publish it, and clear the mark
 * once that has succeeded. They part ways on failure. A new pack that cannot be sent for now keeps
 * its mark and counts as created, while a failed edit is answered by publishing the earlier
 * content again and ends in an error.
 */
import { logError } from '@/base/errors'
import { isCollectionRejection } from '@/collections/rules/checks'
import type { StickerDefinition, StickerPackManifest } from '@/protocol/events/sticker-packs'
import type { StickerPackRow } from '@/storage/schema'
import { NoPackPublishRoadError } from '../errors'
import { rememberPackChat } from '../pack-chats'
import type { StickerPackDeps } from './deps'
import { fileBodyOf, getPack } from './list-packs'
import { publishPack } from './publish-pack'
import type { InstalledPack, NewPack, PackEdit, SqueezedSticker } from './types'

export const MAX_PACK_STICKERS = 50

/** Creates a pack. Without a connection it works at once, and reaches others later. */
export async function createPack(
  deps: StickerPackDeps,
  { name, stickers, onProgress, ...place }: NewPack,
): Promise<{ packChatId: string; pack: InstalledPack }> {
  onProgress?.('processing', 0, stickers.length)
  // The chat has to exist before anything else, since the pictures are sent into it as files.
  const chat = await deps.createChat({ name, ...place })
  try {
    // The `await` matters: without it a rejection of `fillPack` would bypass the catch below, and
    // the chat would stay.
    return await fillPack(deps, chat, { name, stickers, onProgress })
  } catch (error) {
    // No screen lists a pack's chat without its pack, so the user could never remove it.
    await deps
      .dropChat(chat.chatId)
      .catch(logError('[StickerPackService] The chat of a failed pack was left behind:'))
    throw error
  }
}

async function fillPack(
  deps: StickerPackDeps,
  { chatId: packChatId, creatorDid }: Awaited<ReturnType<StickerPackDeps['createChat']>>,
  { name, stickers: pictures, onProgress }: Pick<NewPack, 'name' | 'stickers' | 'onProgress'>,
): Promise<{ packChatId: string; pack: InstalledPack }> {
  const total = pictures.length
  const stickers = await uploadStickers(deps, packChatId, pictures, 0, (done) =>
    onProgress?.('uploading', done, total),
  )
  onProgress?.('publishing', total, total)

  const content = contentOf(name, stickers)
  const now = new Date()
  const row = { packChatId, ...content, creatorDid, installedAt: now, updatedAt: now }
  // The mark stays until all is published, so that a page closed in between publishes it later.
  await deps.db.stickerPacks.put({ ...row, pendingManifest: content })
  // A refused pack makes this throw, so that the lines below are skipped and `createPack` drops
  // the chat. A passing failure returns true, and the pack counts as created.
  const isPending = await publishNewPack(deps, row, content)
  rememberPackChat(packChatId)
  deps.noteOwned(packChatId, true)
  console.log(
    `[StickerPackService] Pack "${name}" created with ${total} stickers${isPending ? ' (manifest pending sync)' : ''}`,
  )
  // Read again because publishing has changed the mark since `row` was built.
  return { packChatId, pack: (await deps.db.stickerPacks.get(packChatId)) ?? row }
}

/** Returns whether the pack still has to be published. */
async function publishNewPack(
  deps: StickerPackDeps,
  row: StickerPackRow,
  content: StickerPackManifest,
): Promise<boolean> {
  const { packChatId } = row
  try {
    await publishPack(deps, row, content)
    await deps.db.stickerPacks.update(packChatId, { pendingManifest: undefined })
    return false
  } catch (error) {
    // These two failures would not go away by waiting, so the row is deleted and the error passed
    // on. Any other error is taken for a lost connection, and the row stays for
    // `retryPendingManifests`.
    const isRejected = isCollectionRejection(error)
    if (isRejected || error instanceof NoPackPublishRoadError) {
      const what = isRejected ? 'Набор отвергнут договором:' : 'Объявлять набор нечем:'
      console.error(`[StickerPackService] ${what}`, error)
      await deps.db.stickerPacks.delete(packChatId)
      throw error
    }
    console.warn('[StickerPackService] Manifest publish failed (offline?), saved locally:', error)
    await deps.db.stickerPacks.update(packChatId, { pendingManifest: content })
    return true
  }
}

/** Changes a pack's name and stickers. A failure leaves the pack as it was. */
export async function updatePack(
  deps: StickerPackDeps,
  { packChatId, name: editedName, keepStickerIds, newStickers, edited, onProgress }: PackEdit,
): Promise<InstalledPack> {
  // `getPack` merges in the creator's records, so the edit builds on them even where the stored
  // row is behind.
  const pack = await getPack(deps, packChatId)
  if (!pack) throw new Error('Pack not found')
  const did = await deps.getDidIn(packChatId)
  // An unknown identity gets its own error, as it does not yet say that the user is not the
  // creator.
  if (!did) throw new Error('набор наклеек: своя личность ещё не прочитана — правка не сохранена')
  if (did !== pack.creatorDid) throw new Error('Only the pack creator can edit')

  // A name left untouched in the editor yields to the current one: opened as "Cats", renamed
  // elsewhere to "Kittens" and saved as "Cats", the pack stays "Kittens".
  const name = editedName === edited?.name ? pack.name : editedName
  const byId = new Map(pack.stickers.map((sticker) => [sticker.id, sticker]))
  const unseen = edited ? stickersMissingIn(edited, pack) : []
  // Kept stickers follow the order of `keepStickerIds`, and ids that the pack no longer has drop
  // out. Stickers that came after the editor was opened go last: opened with a and b, now holding
  // a, b and c, and saved with b alone, the pack becomes b, c.
  const kept = [...keepStickerIds.flatMap((id) => byId.get(id) ?? []), ...unseen]
  const total = kept.length + newStickers.length
  // Checked before the first upload, so that a refused edit sends no files. With 45 kept, 2 unseen
  // and 4 new stickers the total is 51, which is refused.
  if (total > MAX_PACK_STICKERS) throw new Error(`Too many stickers: ${total}/${MAX_PACK_STICKERS}`)
  const added = await uploadStickers(deps, packChatId, newStickers, kept.length, (done) =>
    onProgress?.('uploading', done, newStickers.length),
  )
  onProgress?.('publishing', 1, 1)

  const content = contentOf(name, [...kept, ...added])
  try {
    await publishEdit(deps, pack, content, pack.stickers)
  } catch (error) {
    // The manifest may be out already, and would put the new name beside the old stickers.
    await publishEdit(deps, pack, contentOf(pack.name, pack.stickers), added).catch(
      logError('[StickerPackService] A failed edit was not taken back:'),
    )
    throw error
  }
  const changes = { ...content, updatedAt: new Date() }
  // Name and stickers reach the row only after publishing; up to here the edit has written nothing
  // but the mark.
  await deps.db.stickerPacks.update(packChatId, changes)
  console.log(`[StickerPackService] Pack "${name}" updated: ${total} stickers`)
  return { ...pack, ...changes }
}

function stickersMissingIn(earlier: InstalledPack, pack: InstalledPack): StickerDefinition[] {
  // Compared by file, because a sticker's id can differ between two reads: a list made from
  // records uses the file id where the row does not know the sticker.
  const known = new Set(earlier.stickers.map(({ fileId }) => fileId))
  return pack.stickers.filter(({ fileId }) => !known.has(fileId))
}

async function publishEdit(
  deps: StickerPackDeps,
  pack: StickerPackRow,
  content: StickerPackManifest,
  replaced: readonly StickerDefinition[],
): Promise<void> {
  const { stickerPacks } = deps.db
  const fileIds = replaced.map(({ fileId }) => fileId)
  // With this mark, the next page finishes what a closed one has begun.
  await stickerPacks.update(pack.packChatId, { pendingManifest: content })
  await publishPack(deps, pack, content, fileIds)
  // Not reached if publishing throws, so the mark then stays on the row.
  await stickerPacks.update(pack.packChatId, { pendingManifest: undefined })
}

const contentOf = (name: string, stickers: StickerDefinition[]): StickerPackManifest => ({
  name,
  icon: stickers[0]?.thumb ?? '',
  stickers,
})

async function uploadStickers(
  deps: StickerPackDeps,
  packChatId: string,
  pictures: readonly SqueezedSticker[],
  firstIndex: number,
  onNext: (count: number) => void,
): Promise<StickerDefinition[]> {
  const stickers: StickerDefinition[] = []
  for (const [at, { webpBlob, thumbBase64: thumb, width: w, height: h }] of pictures.entries()) {
    onNext(at + 1)
    const picture = new File([webpBlob], `sticker-${at}.webp`, { type: 'image/webp' })
    const fileId = await deps.sendFileToChat(packChatId, picture)
    const file = deps.filesAtNode ? undefined : await deps.db.fileMetadata.get(fileId)
    // Readers need the chunks, keys and hash to fetch and decrypt the file, so a sticker lacking
    // them must not be published. With a local node this device has only the id, and the check
    // does not apply.
    if (!deps.filesAtNode && !(file?.chunks.length && file.ek && file.iv && file.hash))
      throw new Error(`Стикер ${fileId}: метаданные файла не записаны — стикер не публикуется`)
    // The number in the id goes on from the kept stickers: after three of them, the first new one
    // starts with "stk-3-".
    stickers.push({
      id: `stk-${firstIndex + at}-${Date.now().toString(36)}`,
      fileId,
      thumb,
      w,
      h,
      format: 'webp',
      ...(file ? fileBodyOf(file) : { chunks: [], size: webpBlob.size }),
    })
  }
  return stickers
}
