import type { ContractAttachment } from '@/client/contract/types'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import type { RangeReader } from '@/files/chunks/range-reader'
import { base64ToUint8Array, uint8ArrayToBase64 } from '@/protocol/encoding'
import { db } from '@/storage/database'
import { isFrame, Refused, textOf, type Frame } from '../../frame'

/** What the node's process needs to know before it serves a file's bytes. */
export interface BytesDescription {
  size: number
  mime: string
}

const THUMB_SUFFIX = '.thumb'

/** The id under which the node offers a file's thumbnail. */
export const thumbIdOf = (fileId: string): string => fileId + THUMB_SUFFIX

/** Returns undefined if the file is unknown or has no bytes. */
export async function describeBytes(
  chat: string,
  id: string,
): Promise<BytesDescription | undefined> {
  const reader = await openBytes(id)
  if (!reader) return undefined
  const row = await db.fileMetadata.get(id)
  if (row && row.chatId !== chat) return undefined
  return { size: reader.size, mime: row?.mime ?? 'image/jpeg' }
}

/** Returns a piece of a file in base64. Waits for what is still on its way to this device. */
export async function readBytes(id: string, offset: number, length: number): Promise<string> {
  const reader = await openBytes(id)
  if (!reader) throw new Refused('not_found')
  return uint8ArrayToBase64(await reader.read(offset, length))
}

async function openBytes(id: string): Promise<RangeReader | undefined> {
  if (!id.endsWith(THUMB_SUFFIX)) return getMediaBlobCache().openRange(id)
  const { thumb } = (await db.fileMetadata.get(id.slice(0, -THUMB_SUFFIX.length))) ?? {}
  if (!thumb) return undefined
  const bytes = base64ToUint8Array(thumb)
  return {
    size: bytes.length,
    read: async (offset, length) => bytes.slice(offset, offset + length),
  }
}

/** Returns a whole file of a chat, and downloads it first if it is not here yet. */
async function readFile(chat: string, file: string): Promise<Blob> {
  const lease = await getMediaBlobCache().acquire(file, chat)
  if (!lease) throw new Refused('not_found', 'nobody has the file')
  lease.release()
  return lease.blob
}

/** Turns the attachments of "file.send", whose bytes lie at an address, into the engine's. */
export async function fileSendParams({ media, attachments, ...rest }: Frame): Promise<Frame> {
  const { info, duration, waveform, title, artist } = isFrame(media) ? media : {}
  const blocks = Array.isArray(info) ? info.filter(isFrame) : []
  const valuesOf = (source: string) => {
    const block = blocks.find(({ t }) => t === source)
    return block && isFrame(block.v) ? block.v : undefined
  }
  const { kind, shape, path } = valuesOf('rec') ?? {}
  return {
    ...rest,
    title,
    artist,
    edits: valuesOf('user'),
    ...(Array.isArray(waveform) && { voice: { dur: duration, wf: waveform } }),
    ...(kind === 'note' && { note: { dur: duration, shape, path } }),
    attachments: await Promise.all((attachments as Frame[]).map(toAttachment)),
    ...(isFrame(rest.artwork) && { artwork: await toAttachment(rest.artwork) }),
  }
}

async function toAttachment({ url, held, ...rest }: Frame): Promise<ContractAttachment> {
  const bytes = isFrame(held)
    ? await readFile(textOf(held.chat), textOf(held.file))
    : await (await fetch(textOf(url))).blob()
  const mime = textOf(rest.mime) || bytes.type
  const blob = new Blob([bytes], { type: mime })
  const name = textOf(rest.name)
  return { ...rest, name, mime, size: blob.size, bytes: { kind: 'blob', blob } }
}
