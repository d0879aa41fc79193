import type { ContractAttachment } from '@/client/contract/types'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { isFrame, Refused, textOf, type Frame } from '../../frame'

/** Posts a file's bytes to the node's process, and downloads them first if they are not here yet. */
export async function deliverFile(
  chat: string,
  file: string,
  url: string,
  token: string,
): Promise<void> {
  const blob = await readFile(chat, file)
  const headers = { authorization: `Bearer ${token}`, 'content-type': blob.type }
  const response = await fetch(url, { method: 'POST', headers, body: blob })
  if (!response.ok) throw new Error(`The node did not take the file: ${response.status}`)
}

async function readFile(chat: string, file: string): Promise<Blob> {
  const lease = await getMediaBlobCache().acquire(file, chat)
  if (!lease) throw new Refused('not_found', 'nobody has the file')
  lease.release()
  return lease.blob
}

/** Turns the attachments of "file.send", whose bytes lie at an address, into the engine's. */
export async function fileSendParams({ media, attachments, ...rest }: Frame): Promise<Frame> {
  const { title, artist, ...facts } = isFrame(media) ? media : {}
  return {
    ...rest,
    title,
    artist,
    media: facts,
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
