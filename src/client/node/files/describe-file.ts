import { omitNullish } from '@/base/values'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileEntry } from '../../contract/types'
import { ifTrue, oneOf } from '../readers'
import { isNodeThumbComing, nodeFileThumb } from './thumbnails'

/** A node's file in the form in which the page stores its own files. */
export interface NodeFileRecord extends FileMetadataRow, Pick<FileEntry, 'holders' | 'autoSkip'> {
  /** Set while the thumbnail is being fetched. */
  isThumbComing?: true
}

/** Enough for a file of a terabyte. */
const MAX_CHUNKS = 2 ** 20
const STALL_REASONS = ['waiting-sender', 'waiting-holder', 'idle-holder', 'no-answer'] as const

/** The keys and chunks of the file stay with the node. */
export function describeNodeRow(row: FileEntry): NodeFileRecord {
  const { id, chatId, name, mime, size, createdAt, state, downloading } = row
  const isPartial = state === 'partial' || downloading
  return {
    id,
    chatId,
    name,
    mime,
    size,
    createdAt,
    // A message shows a file only if both have the same author.
    senderDid: row.author?.id ?? '',
    ek: '',
    iv: '',
    eventId: '',
    chunks: Array<string>(countOf(row.chunksTotal)).fill(''),
    chunkSize: 0,
    hash: row.hash ?? '',
    downloadStatus: state === 'complete' ? state : isPartial ? 'partial' : 'none',
    downloadedChunks: row.chunksHave,
    isDeleted: row.deleted,
    ...omitNullish({
      downloadActive: downloading,
      downloadStalled: oneOf(STALL_REASONS, row.stalled),
      autoSkip: row.autoSkip,
      downloadError: row.error,
      holders: row.holders?.length ? row.holders : undefined,
      role: row.role,
      partOf: row.partOf,
      duration: row.duration,
      width: row.width,
      height: row.height,
      coverFileId: row.coverId,
      waveform: row.waveform?.length ? [...row.waveform] : undefined,
      info: row.info?.length ? [...row.info] : undefined,
      thumb: nodeFileThumb(id),
      isThumbComing: ifTrue(isNodeThumbComing(id)),
    }),
  }
}

const countOf = (value: number): number => Math.min(Math.max(Math.trunc(value), 0), MAX_CHUNKS)
