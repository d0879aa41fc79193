/*
 * Turns a pack folder into a public channel that holds its stickers. The files are uploaded first,
 * because the manifest and the collection records both need the file ids and encryption data that
 * uploading yields. The same list of definitions then goes into the local pack row, the manifest
 * and the records, so the three agree.
 */
import { stickersDescription } from '@/collections/rules/kinds'
import { buildStickerPackEnvelope } from '@/protocol/events/builders'
import { type StickerDefinition, writeStickerManifest } from '@/protocol/events/sticker-packs'
import { PACK_TITLE_PREFIX } from '@/stickers/pack-chats'
import { STICKERS_COLLECTION, stickerRecordState } from '@/stickers/sticker-records'
import type { Bot } from '../bot'
import { readPack, type StoredSticker } from './read-pack'

export interface PublishedPack {
  packChatId: string
  stickers: StickerDefinition[]
}

/** Publishes a stored pack. The app's own `createPack` makes only WebP stickers. */
export async function publishStoredPack(
  { service, avatar }: Bot,
  folder: string,
): Promise<PublishedPack> {
  // Read before the chat is created, so that a folder with a missing file or an unknown format
  // leaves no empty channel behind.
  const pack = readPack(folder)
  const { chatId: packChatId } = await service.createChatWithGenesis({
    chatName: PACK_TITLE_PREFIX + pack.name,
    chatType: 'channel',
    encryptionMode: 'basic',
    inviteMode: 'open',
    poolSlug: 'dev',
    creatorAvatarId: avatar.id,
  })
  await service.db.chats.update(packChatId, { metadata: { isStickerPack: true } })

  const stickers: StickerDefinition[] = []
  // Uploads one after another, which keeps the definitions in the pack's order. The index also
  // gives each its id: the first is `stk-0`.
  for (const [index, sticker] of pack.stickers.entries())
    stickers.push(await upload(service, packChatId, index, sticker))
  // The first sticker's thumbnail serves as the icon of the pack; an empty pack gets an empty one.
  const content = { name: pack.name, icon: stickers[0]?.thumb ?? '', stickers }
  const now = new Date()
  const row = { packChatId, ...content, creatorDid: avatar.did, installedAt: now, updatedAt: now }
  await service.db.stickerPacks.put(row)
  const manifest = buildStickerPackEnvelope(avatar.did, writeStickerManifest(content))
  await service.publishOwnEnvelope(manifest, packChatId)

  const { collections } = service
  const name = STICKERS_COLLECTION
  const description = stickersDescription()
  await collections.declare(packChatId, { name, description, title: 'Стикеры' })
  for (const [index, sticker] of stickers.entries()) {
    // Records are keyed by file, and the index goes into the record's state.
    const key = sticker.fileId
    const body = {
      t: { y: 'file', i: key },
      s: { ...stickerRecordState(sticker, index), sz: sticker.size },
    }
    await collections.write(packChatId, { owner: avatar.did, name, key, body })
  }
  await collections.flush()
  return { packChatId, stickers }
}

const FILES = {
  webp: { extension: 'webp', type: 'image/webp' },
  webm: { extension: 'webm', type: 'video/webm' },
  lottie: { extension: 'json', type: 'application/json' },
  svg: { extension: 'svg', type: 'image/svg+xml' },
} as const

async function upload(
  service: Bot['service'],
  packChatId: string,
  index: number,
  { bytes, format, thumb, emoji, tags }: StoredSticker,
): Promise<StickerDefinition> {
  // The format decides both the file's extension and its type: a `lottie` sticker at index 3 is
  // sent as `sticker-3.json` with `application/json`.
  const { extension, type } = FILES[format]
  const file = new File([bytes], `sticker-${index}.${extension}`, { type })
  const fileId = await service.sendFile(file, { chatId: packChatId, silent: true })
  // `sendFile` returns just the id, so the chunks, the key material and the hash are read back
  // from the stored row. Without them the definition would be incomplete, hence the error.
  const row = await service.db.fileMetadata.get(fileId)
  if (!row) throw new Error(`The sticker ${fileId} was not stored`)
  const { chunks, chunkSize, ek, iv, hash, size } = row
  const body = { chunks, chunkSize, ek, iv, hash, size }
  return { id: `stk-${index}`, fileId, emoji, tags, thumb, w: 256, h: 256, format, ...body }
}
