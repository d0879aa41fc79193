/*
 * Turns the files picked for one message into the attachments, artwork and media details that are
 * sent with it. A lone file is described first and then attached, while several files are handled
 * side by side, each attached before it is described. Both ways hand the bytes over through
 * attachToNode and shape the description with mediaOf.
 */
import { omitNullish } from '@/base/values'
import { describeMedia, type MediaDescription } from '@/files/describe/describe-media'
import {
  pickedBlob,
  pickedBytes,
  type PickedFile,
  pickedFromFile,
  pickedUrl,
  releasePickedUrl,
  toAttachmentSource,
} from '@/files/describe/picked-file'
import type { ContractAttachment, FileMedia, FilesToSend } from '../../contract/types'
import { nodeEndpoint } from '../node-shell'
import { filled } from '../readers'
import { type UploadClient, uploadToNode } from './upload-to-node'

/** What the user has changed about a single file. */
export interface FileChanges {
  artwork?: PickedFile | undefined
  edits?: Record<string, string> | undefined
}

type PreparedFiles = Pick<FilesToSend, 'attachments' | 'artwork' | 'artworkSize' | 'media'>

/** Uploads the file, unless the node can read it by its path. Rejects if the node does not take it. */
export async function attachToNode(
  client: UploadClient,
  file: PickedFile,
): Promise<ContractAttachment> {
  if (file.source.kind === 'path') {
    const { path } = file.source
    return { ...toAttachmentSource(file), bytes: { kind: 'path', path } }
  }
  return uploadToNode(client, nodeEndpoint, await pickedBytes(file))
}

/** Describes and uploads the files of one message. */
export async function prepareNodeFiles(
  client: UploadClient,
  files: readonly PickedFile[],
  changes: FileChanges = {},
): Promise<PreparedFiles> {
  const [only, second] = files
  // An empty list comes here too and gives no attachments. With two or more files, the changes are
  // not applied.
  if (!only || second) {
    // A failed description costs a file only its media, but one failed upload rejects the whole
    // message. The results keep the order of the files.
    const attachments = files.map(async (file) => ({
      ...(await attachToNode(client, file)),
      ...omitNullish({ media: mediaOf(await tryToDescribe(file)) }),
    }))
    return { attachments: await Promise.all(attachments) }
  }
  // Here a failed description rejects, before anything has been uploaded.
  const description = await describe(only, changes)
  const { cover, coverWidth: width, coverHeight: height } = description
  const artwork = changes.artwork ?? (cover && pickedFromFile(cover))
  // The size goes only with the cover from the description. Artwork from the changes is sent
  // without one, as is a cover whose width or height is missing or 0.
  const isOwnCover = artwork && !changes.artwork
  return {
    attachments: [await attachToNode(client, only)],
    ...omitNullish({
      artwork: artwork && (await attachToNode(client, artwork)),
      artworkSize: isOwnCover && width && height ? { width, height } : undefined,
      media: mediaOf(description),
    }),
  }
}

async function tryToDescribe(file: PickedFile): Promise<MediaDescription> {
  try {
    return await describe(file)
  } catch (error) {
    console.warn('[ChatStore] An attachment could not be described:', file.name, error)
    return {}
  }
}

async function describe(
  file: PickedFile,
  { artwork, edits }: FileChanges = {},
): Promise<MediaDescription> {
  const options = { edits, artwork: artwork && (await pickedBytes(artwork)) }
  const bytes = pickedBlob(file)
  if (bytes) return describeMedia(bytes, options)
  const url = await pickedUrl(file)
  try {
    // The await matters: without it, the URL would be released while the file is still being read.
    return await describeMedia({ url, type: file.mime }, options)
  } finally {
    releasePickedUrl(url, file)
  }
}

const mediaOf = ({
  thumb,
  duration,
  width,
  height,
  info,
}: MediaDescription): FileMedia | undefined =>
  filled(
    omitNullish({
      duration,
      width,
      height,
      info,
      thumb: thumb ? { bytes: thumb, mime: 'image/jpeg' } : undefined,
    }),
  )
