import { omitNullish } from '@/base/values'
import { userInfoBlock } from '@/protocol/events/file-info'
import type { InfoBlock } from '@/protocol/types'
import { contentTypeCharset, isTextMime, sniffCharset } from '@/text/charset'
import { withoutExtension } from './file-names'
import { mimeOf } from './media-types'
import { generateThumbnail, imageSize } from './probes/image-probes'
import { capturePlatformPoster } from './probes/platform-poster'
import {
  captureVideoPoster,
  knownDuration,
  readAudioDuration,
  readVideoShape,
} from './probes/player-probes'
import type { MediaSource } from './probes/probe'
import { normalizeInfoBlocks, readMediaTags } from './tags/read-media-tags'

/** Smaller artwork travels only as a thumbnail. */
export const COVER_MIN_SIDE = 480
export const PROBE_HEAD_BYTES = 65_536

export interface DescribeOptions {
  /** Parts of other files are not described, nor are voice messages. */
  part?: boolean
  voice?: boolean
  /** A video note gets no cover. */
  note?: boolean
  /** Tags that the user has entered, such as the title. */
  edits?: Record<string, string> | undefined
  /** Replaces an audio file's own artwork. */
  artwork?: File | undefined
}

/** What receivers can show before they have any of a file's bytes. */
export interface MediaDescription {
  /** A JPEG in base64. */
  thumb?: string
  /** The size of a video's frame, or else of the thumbnail. */
  width?: number
  height?: number
  /** In whole seconds. */
  duration?: number
  info?: InfoBlock[]
  /** A larger picture, to be sent as a file of its own. */
  cover?: File
  coverWidth?: number
  coverHeight?: number
}

/** Leaves out whatever the browser cannot decode. Rejects only if a text file is unreadable. */
export async function describeMedia(
  source: MediaSource,
  options: DescribeOptions = {},
): Promise<MediaDescription> {
  if (options.part) return {}
  const file = source instanceof Blob ? source : undefined
  const mime = mimeOf(source.type, file?.name)
  if (mime.startsWith('image/')) return describeImage(source)
  if (mime.startsWith('video/')) return describeVideo(source, mime, options)
  if (mime.startsWith('audio/') && !options.voice)
    return file ? describeAudio(file, mime, options) : describeDuration(source)
  return file ? describeText(file) : {}
}

async function describeImage(source: MediaSource): Promise<MediaDescription> {
  const thumbnail = await generateThumbnail(source)
  if (!thumbnail) return {}
  const { data: thumb, ...size } = thumbnail
  return { thumb, ...size }
}

export async function describeAudio(
  file: File,
  mime: string,
  { edits, artwork }: DescribeOptions = {},
): Promise<MediaDescription> {
  const { info, cover } = await readMediaTags(file, mime, file.name)
  const art = artwork ?? (cover && new File([cover], 'cover', { type: cover.type }))
  return {
    ...describeTags(info, edits),
    ...(art && (await describeArtwork(art))),
    ...(await describeDuration(file)),
  }
}

async function describeArtwork(cover: File): Promise<MediaDescription> {
  const thumbnail = await describeImage(cover)
  const size = await imageSize(cover)
  if (!size || Math.max(size.width, size.height) < COVER_MIN_SIDE) return thumbnail
  return { ...thumbnail, cover, coverWidth: size.width, coverHeight: size.height }
}

const describeDuration = async (audio: MediaSource): Promise<MediaDescription> =>
  roundedDuration(await readAudioDuration(audio))

async function describeVideo(
  source: MediaSource,
  mime: string,
  { edits, note }: DescribeOptions,
): Promise<MediaDescription> {
  const file = source instanceof Blob ? source : undefined
  const tags = file && (await readMediaTags(file, mime, file.name))
  const poster = (await capturePlatformPoster(source)) ?? (await captureVideoPoster(source))
  const shape = poster ?? (await readVideoShape(source))
  const description = {
    ...describeTags(tags?.info, edits),
    ...omitNullish({ thumb: poster?.thumb, width: shape?.width, height: shape?.height }),
    ...roundedDuration(shape?.duration),
  }
  if (!poster?.cover || note) return description
  const name = `${file ? withoutExtension(file.name) : 'cover'}.jpg`
  const cover = new File([poster.cover], name, { type: 'image/jpeg' })
  const { coverWidth, coverHeight } = poster
  return { ...description, cover, ...omitNullish({ coverWidth, coverHeight }) }
}

async function describeText(file: File): Promise<MediaDescription> {
  if (!isTextMime(file.type) || contentTypeCharset(file.type)) return {}
  const guess = sniffCharset(new Uint8Array(await file.slice(0, PROBE_HEAD_BYTES).arrayBuffer()))
  if (!guess) return {}
  return { info: [{ t: 'probe', v: { charset: guess.charset, sure: Number(guess.proven) } }] }
}

function describeTags(blocks: InfoBlock[] = [], edits: DescribeOptions['edits'] = {}) {
  return omitNullish({ info: normalizeInfoBlocks([...blocks, userInfoBlock(edits)]) })
}

const roundedDuration = (seconds: number | undefined): MediaDescription =>
  seconds && knownDuration(seconds) ? { duration: Math.max(1, Math.round(seconds)) } : {}
