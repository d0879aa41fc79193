// Announces files whose chunks already exist. Nothing is encrypted or copied.

import { omitNullish } from '@/base/values'
import type { FileBody } from '@/protocol/events/file-events'
import {
  fullFileInfoRef,
  mergeInfoBlocks,
  PARTS_INFO_SOURCE,
  retargetFullFileInfoRef,
  stripFullFileInfoRef,
} from '@/protocol/events/file-info'
import type { FileDescriptor, InfoBlock, InfoReference } from '@/protocol/types'
import type { FileMetadataRow } from '@/storage/schema'
import { type AnnounceDeps, announceHeld, newFileId } from './announce-file'
import type { Downloads } from '../downloads'
import {
  bodyOf,
  completeState,
  COVER_ROLE,
  findLinkedFile,
  findRowInChat,
  PART_ROLE,
  STICKER_NAME,
} from '../file-rows'

type Deps = AnnounceDeps & { downloads: Pick<Downloads, 'ensureFile'> }

/** Announces a file in another chat with all that belongs to it, and returns its id there. */
export async function reannounceFile(
  deps: Deps,
  fileId: string,
  fromChatId: string,
  toChatId: string,
): Promise<string> {
  const source = await findRowInChat(deps.db, fileId, fromChatId)
  if (!source) throw new Error(`reannounceFile: unknown file ${fileId}`)
  if (source.isDeleted) throw new Error(`reannounceFile: file ${fileId} is deleted`)

  const id = await newFileId(deps, toChatId)
  const cover = await findLinkedFile(deps.db, source, source.coverFileId)
  const cov = cover && (await announceCompanion(deps, cover, toChatId, COVER_ROLE, id))
  const info = await forwardParts(deps, source, toChatId, id)
  return announceCopy(deps, source, toChatId, { id, ...omitNullish({ cov, info }) })
}

/** Forwards the subtitles and sounds that were attached to a video, and lists the copies. */
async function forwardParts(
  deps: Deps,
  source: FileMetadataRow,
  chatId: string,
  ownerId: string,
): Promise<InfoBlock[] | undefined> {
  const info = await forwardedInfo(deps, source, chatId, ownerId)
  const block = info?.find(({ t }) => t === PARTS_INFO_SOURCE)
  if (!block?.r) return info
  const r: InfoReference[] = []
  for (const link of block.r) {
    const part = await findRowInChat(deps.db, link.id, source.chatId)
    // The list can name any file of the chat, which the user would pass on without knowing.
    if (!part || part.isDeleted || part.partOf !== source.id) continue
    const id = await announceCompanion(deps, part, chatId, PART_ROLE, ownerId)
    r.push({ ...link, id })
  }
  return mergeInfoBlocks(info, [{ ...block, r }])
}

/** Forwards the side file that holds the full info list, and points the inline list at the copy. */
async function forwardedInfo(
  deps: Deps,
  source: FileMetadataRow,
  chatId: string,
  ownerId: string,
): Promise<InfoBlock[] | undefined> {
  const { info } = source
  const sideFileId = fullFileInfoRef(info)?.id
  if (!sideFileId) return info
  try {
    const sideFile = await findLinkedFile(deps.db, source, sideFileId)
    if (sideFile) {
      const copyId = await announceCompanion(deps, sideFile, chatId, PART_ROLE, ownerId)
      return retargetFullFileInfoRef(info, copyId)
    }
    console.warn(`[FileService] Файл полной меты ${sideFileId} неизвестен: указатель снят`)
  } catch (error) {
    console.warn('[FileService] Файл полной меты не переобъявлен:', error)
  }
  return stripFullFileInfoRef(info)
}

/** A companion goes without companions of its own, so a cycle of links cannot be followed. */
const announceCompanion = async (
  deps: Deps,
  source: FileMetadataRow,
  chatId: string,
  role: string,
  ownerId: string,
): Promise<string> =>
  announceCopy(deps, source, chatId, {
    id: await newFileId(deps, chatId),
    role,
    of: ownerId,
    ...omitNullish({ info: stripFullFileInfoRef(source.info) }),
  })

async function announceCopy(
  deps: Deps,
  source: FileMetadataRow,
  chatId: string,
  fields: Pick<FileDescriptor, 'id' | 'info' | 'cov' | 'role' | 'of'>,
): Promise<string> {
  const { name, mime, size, thumb, width: w, height: h, duration: dur, waveform: wf } = source
  const media = omitNullish({ thumb, w, h, dur, wf })
  const isHeld = source.downloadStatus === 'complete'
  const descriptor = { name, mime, size, ...bodyOf(source), ...media, ...fields }
  await announceHeld(deps, chatId, descriptor, isHeld ? completeState(source) : {})
  if (!isHeld) fetchForCopy(deps, source.id, source.chatId)
  return fields.id
}

/**
 * Downloads a file that we announced elsewhere before we had it, since that chat can get it only from
 * us. Finishing the download also marks the copy as complete.
 */
function fetchForCopy({ downloads }: Deps, sourceId: string, sourceChatId: string): void {
  downloads
    .ensureFile(sourceId, sourceChatId, undefined, { background: true })
    .catch((error: unknown) =>
      console.warn('[FileService] пересылка: байты вложения пока не доехали', sourceId, error),
    )
}

// ── Stickers ──

export interface StickerFile
  extends Partial<FileBody>, Pick<FileDescriptor, 'id' | 'size' | 'thumb' | 'w' | 'h'> {
  format: string
}

const STICKER_TYPES: ReadonlyMap<string, string> = new Map([
  ['webm', 'video/webm'],
  ['svg', 'image/svg+xml'],
  ['lottie', 'application/json'],
])

/**
 * Announces the file of an installed pack's sticker in a chat, and returns its id there. Chunks that
 * are missing here are fetched from the pack's chat.
 */
export async function sendStickerAsFile(
  deps: Deps,
  chatId: string,
  sticker: StickerFile,
  packChatId: string,
): Promise<string> {
  const { id: source, format, size, chunks, chunkSize, ek, iv, hash, thumb, w, h } = sticker
  if (!ek || !iv || !hash || !chunkSize || !chunks?.length)
    throw new Error(`Наклейка ${source}: внутренностей файла у страницы нет — байты держит узел`)
  const descriptor: FileDescriptor = {
    id: await newFileId(deps, chatId),
    name: STICKER_NAME + format,
    mime: STICKER_TYPES.get(format) ?? 'image/webp',
    size,
    chunks,
    chunkSize,
    ek,
    iv,
    hash,
    ...omitNullish({ thumb, w, h }),
  }
  const held = await deps.db.fileChunks.filterAvailable(chunks)
  const isHeld = held.length === chunks.length
  await announceHeld(deps, chatId, descriptor, isHeld ? completeState(descriptor) : {})
  if (!isHeld) fetchForCopy(deps, source, packChatId)
  return descriptor.id
}
