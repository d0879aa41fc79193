import { sleep } from '@/base/sleep'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import type { ContractClient, FileEntry } from '../../contract/types'
import { nodeEndpoint } from '../node-shell'
import { fileOpenUrl } from './file-url'
import { emitFilesChangedSoon } from './file-changes'

/** Returns a thumbnail in base64, or undefined if there is none. */
type ThumbReader = (
  facade: ContractClient,
  chatId: string,
  thumbId: string,
) => Promise<string | undefined>

/** The sender of a file chose its thumbnail. No proper one comes near this size. */
const MAX_BYTES = 512 * 1024
/** How long a screen that shows a file waits for its thumbnail. */
const SHOW_WAIT_MS = 500

const thumbs = new Map<string, string>()
const tries = new Map<string, Promise<string | undefined>>()
/** The files whose thumbnails are being fetched. */
const coming = new Set<string>()
/** Resolve once the thumbnail is there, or has taken too long. */
const waits = new Map<string, Promise<unknown>>()
let readThumb: ThumbReader = readFromNode

/** Returns the thumbnail of a file in base64, if it has been fetched. */
export const nodeFileThumb = (fileId: string): string | undefined => thumbs.get(fileId)

/** Whether the thumbnail of a file is being fetched. */
export const isNodeThumbComing = (fileId: string): boolean => coming.has(fileId)

/** Replaces the way in which thumbnails are read. For tests. */
export function setNodeThumbReader(reader: ThumbReader): void {
  readThumb = reader
}

/** Fetches a file's thumbnail, which is tried only once. */
export function ensureNodeThumb(
  facade: ContractClient,
  chatId: string,
  fileId: string,
  thumbId: string,
): Promise<string | undefined> {
  const known = tries.get(fileId)
  if (known) return known
  const reading = read(facade, chatId, fileId, thumbId)
  tries.set(fileId, reading)
  waits.set(fileId, Promise.race([reading, sleep(SHOW_WAIT_MS)]))
  return reading
}

/** Fetches the thumbnails of files that are about to be shown, and waits for them for a moment. */
export async function showNodeThumbs(
  facade: ContractClient,
  rows: readonly (FileEntry | undefined)[],
): Promise<void> {
  const shown = rows.flatMap((row) => {
    if (!row?.thumbId || row.deleted) return []
    void ensureNodeThumb(facade, row.chatId, row.id, row.thumbId)
    return waits.get(row.id) ?? []
  })
  await Promise.all(shown)
}

async function read(
  facade: ContractClient,
  chatId: string,
  fileId: string,
  thumbId: string,
): Promise<string | undefined> {
  coming.add(fileId)
  try {
    const thumb = await readThumb(facade, chatId, thumbId)
    if (thumb) thumbs.set(fileId, thumb)
    return thumb
  } catch (error) {
    console.warn('[Опись] превью не прочитано', fileId, error)
    return undefined
  } finally {
    coming.delete(fileId)
    emitFilesChangedSoon(chatId)
  }
}

/** Fetches the missing thumbnails of a chat's files, one after another. */
export async function prefetchNodeThumbs(
  facade: ContractClient,
  chatId: string,
  rows: readonly FileEntry[],
): Promise<void> {
  for (const { id, thumbId, deleted } of rows)
    if (thumbId && !deleted && !tries.has(id)) await ensureNodeThumb(facade, chatId, id, thumbId)
}

async function readFromNode(
  facade: ContractClient,
  chatId: string,
  thumbId: string,
): Promise<string | undefined> {
  const { url } = await nodeEndpoint()
  if (!url) return undefined
  const response = await fetch(await fileOpenUrl(facade, url, chatId, thumbId))
  if (!response.ok) return undefined
  const bytes = new Uint8Array(await response.arrayBuffer())
  return bytes.length > MAX_BYTES ? undefined : uint8ArrayToBase64(bytes)
}

export function resetNodeThumbs(): void {
  thumbs.clear()
  tries.clear()
  coming.clear()
  waits.clear()
}
