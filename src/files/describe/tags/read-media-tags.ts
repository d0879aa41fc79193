import type { InfoBlock } from '@/protocol/types'
import { BufferedBlob } from '../buffered-blob'
import { mimeOf } from '../media-types'
import { readId3Tags } from './id3'
import { readAiffTags, readWaveTags } from './iff'
import { readMatroskaTags } from './matroska'
import type { ContainerTags } from './media-tags'
import { readMp4Tags } from './mp4'
import { readFlacTags, readOggTags } from './vorbis'

export interface MediaTags {
  info?: InfoBlock[]
  cover?: Blob
}

const READERS: [read: (file: BufferedBlob) => Promise<ContainerTags>, types: string[]][] = [
  [readMp4Tags, ['audio/mp4', 'audio/x-m4a', 'audio/m4a', 'audio/m4b', 'audio/aac']],
  [readMp4Tags, ['video/mp4', 'video/quicktime', 'video/x-m4v']],
  [readId3Tags, ['audio/mpeg', 'audio/mp3']],
  [readFlacTags, ['audio/flac', 'audio/x-flac']],
  [readOggTags, ['audio/ogg', 'audio/opus', 'audio/vorbis']],
  [readWaveTags, ['audio/wav', 'audio/x-wav', 'audio/wave']],
  [readAiffTags, ['audio/aiff', 'audio/x-aiff']],
  [readMatroskaTags, ['video/x-matroska', 'video/webm', 'audio/x-matroska', 'audio/webm']],
]

/** Reads the tags, chapters and cover of an audio or video file. Never rejects. */
export async function readMediaTags(file: Blob, type: string, name: string): Promise<MediaTags> {
  const mime = mimeOf(type, name)
  const [read] = READERS.find(([, types]) => types.includes(mime)) ?? []
  // Tags are optional: a file that cannot be read fails later, with a proper error.
  const tags = await read?.(new BufferedBlob(file)).catch(() => undefined)
  const info = normalizeInfoBlocks(tags?.blocks ?? [])
  return { ...(info && { info }), ...(tags?.cover && { cover: tags.cover }) }
}

/** Drops empty blocks, and returns undefined if none is left. */
export function normalizeInfoBlocks(blocks: readonly InfoBlock[]): InfoBlock[] | undefined {
  const filled = blocks.filter(({ v, r }) => Object.keys(v).length || r?.length)
  return filled.length ? filled : undefined
}
