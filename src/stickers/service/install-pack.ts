import { omitNullish } from '@/base/values'
import type { ProtocolEvent } from '@/protocol/types'
import {
  type PackInvite,
  readStickerManifest,
  type StickerDefinition,
  type StickerPackManifest,
} from '@/protocol/events/sticker-packs'
import { chatIsLeft } from '@/storage/log/events'
import type { StickerPackRow } from '@/storage/schema'
import { PackInstallRefusal } from '../errors'
import { forgetPackChat, rememberPackChat } from '../pack-chats'
import type { StickerPackDeps } from './deps'
import { fileBodyOf } from './list-packs'
import { prefetchPackStickers, ensureStickerFileMetadata } from './sticker-files'

/** Installs a pack of somebody else's. Throws a `PackInstallRefusal` if its chat cannot be joined. */
export async function installPackFromInvite(
  deps: StickerPackDeps,
  invite: PackInvite,
): Promise<void> {
  const { chatId, content } = invite
  if (await deps.db.stickerPacks.get(chatId))
    return console.log('[StickerPackService] Pack already installed:', chatId)
  await deps.joinChat(invite)
  rememberPackChat(chatId)
  console.log('[StickerPackService] Joined pack-chat:', chatId)
  deps.noteOwned(chatId, true)
  if (content) await installFromEmbeddedManifest(deps, chatId, content)
  else console.log('[StickerPackService] No embedded manifest, waiting for SP sync')
}

/** Installs the pack that a sticker message offers, if a local node keeps the chats. */
export async function installAnnouncedPack(
  deps: StickerPackDeps,
  packChatId: string,
  message: { chat: string; message: string },
): Promise<void> {
  if (!deps.joinAnnounced) throw new PackInstallRefusal('bad-invite', 'The message has no invite')
  await deps.joinAnnounced(packChatId, message)
  rememberPackChat(packChatId)
  deps.noteOwned(packChatId, true)
}

/** Shows the pack at once, as the sender of its invite described it, until the creator's manifest comes. */
async function installFromEmbeddedManifest(
  deps: StickerPackDeps,
  packChatId: string,
  content: StickerPackManifest,
): Promise<void> {
  const { db } = deps
  const now = new Date()
  const row = { packChatId, ...content, creatorDid: '', installedAt: now, updatedAt: now }
  const isNew = await db.transaction('rw', db.stickerPacks, async () => {
    if (await db.stickerPacks.get(packChatId)) return false
    await db.stickerPacks.add(row)
    return true
  })
  await ensureStickerFileMetadata(deps, [row])
  if (isNew)
    console.log(
      `[StickerPackService] Pack "${content.name}" installed: ${content.stickers.length} stickers`,
    )
  prefetchPackStickers(deps, [row]).catch((error: unknown) =>
    console.warn('[StickerPackService] Prefetch failed (will lazy-download on send):', error),
  )
}

export async function uninstallPack(deps: StickerPackDeps, packChatId: string): Promise<void> {
  await deps.db.stickerPacks.delete(packChatId)
  deps.noteOwned(packChatId, false)
  forgetPackChat(packChatId)
  console.log(`[StickerPackService] Pack ${packChatId} uninstalled`)
}

/**
 * Applies a manifest that arrived in a chat at the given time (µs). Only the creator of a pack's chat
 * can publish one. Returns "waiting" if that cannot be judged yet.
 */
export async function handleStickerPackManifest(
  deps: StickerPackDeps,
  { S: sender, sp }: ProtocolEvent,
  packChatId: string,
  manifestAt: number,
): Promise<'waiting' | void> {
  const { db } = deps
  const content = readStickerManifest(sp)
  if (!content) return console.warn('[StickerPackService] SP event without sp payload')
  const { kind, creatorDid, isLeft } = await deps.packChatFacts(packChatId)
  if (isLeft) return
  if (!creatorDid) return 'waiting'
  if (kind !== 'pack')
    return console.warn(`[StickerPackService] Rejecting SP: ${packChatId} is no pack-chat`)
  if (creatorDid !== sender)
    return console.warn(
      `[StickerPackService] Rejecting SP from non-creator: sender=${sender}, creator=${creatorDid}`,
    )

  const fileIds = content.stickers.map(({ fileId }) => fileId)
  const files = await db.fileMetadata.bulkGet(fileIds)
  const stickers = content.stickers.map((sticker, at): StickerDefinition => {
    const file = files[at]
    return file?.chatId === packChatId && file.ek ? { ...sticker, ...fileBodyOf(file) } : sticker
  })
  const row = await db.transaction('rw', db.chats, db.stickerPacks, async () => {
    // The user may have uninstalled the pack since its chat was checked above.
    const chat = await db.chats.get(packChatId)
    if (!chat || chatIsLeft(chat)) return undefined
    const known = await db.stickerPacks.get(packChatId)
    if ((known?.manifestAt ?? 0) > manifestAt) return undefined
    const now = new Date()
    const next: StickerPackRow = {
      packChatId,
      ...content,
      stickers: keepFileBodies(stickers, known),
      creatorDid,
      installedAt: known?.installedAt ?? now,
      updatedAt: now,
      manifestAt,
      // Our own manifest can come back before the stickers' records are written.
      pendingManifest: known?.pendingManifest,
    }
    await db.stickerPacks.put(next)
    return next
  })
  if (!row) return
  rememberPackChat(packChatId)
  console.log(`[StickerPackService] Pack "${row.name}" updated: ${row.stickers.length} stickers`)
  prefetchPackStickers(deps, [row]).catch((error: unknown) =>
    console.warn('[StickerPackService] Prefetch failed (will lazy-download on send):', error),
  )
}

/** A manifest has no file keys. Those from an invite serve until the files' announcements arrive. */
function keepFileBodies(
  stickers: readonly StickerDefinition[],
  known: StickerPackRow | undefined,
): StickerDefinition[] {
  const bodies = new Map(known?.stickers.map((sticker) => [sticker.fileId, sticker]))
  return stickers.map((sticker) => {
    const { ek, iv, hash, chunkSize, chunks } = bodies.get(sticker.fileId) ?? {}
    if (sticker.ek || !ek || chunks?.join() !== sticker.chunks.join()) return sticker
    return { ...sticker, ...omitNullish({ ek, iv, hash, chunkSize }) }
  })
}
