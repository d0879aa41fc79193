// Validates the events that announce, edit and delete a file. Their ids and hashes become file
// names in the native shells, and their sizes drive space accounting, so nothing passes unchecked.

import { isNonEmptyString, omitNullish } from '@/base/values'
import { isRecord } from '../encoding'
import type { FileDescriptor, InfoBlock, ProtocolEvent } from '../types'
import { isChunkHash, isFileId } from './blob-frames'
import type { EventContent } from './envelope'
import { mayAnnounceFileId } from './file-id'
import { clampFileInfo, readFileInfo, readFileInfoChanges } from './file-info'

export interface FileAdded {
  senderDid: string
  file: FileDescriptor
}

export interface FileDeleted {
  senderDid: string
  fileId: string
}

export interface FileInfoChanged extends FileDeleted {
  /** The blocks that replace those of the same kind. An empty block removes its kind. */
  blocks: InfoBlock[]
}

const matching =
  (pattern: RegExp) =>
  (value: unknown): value is string =>
    typeof value === 'string' && pattern.test(value)

/** Base64 of 32 bytes. */
const isFileKey = matching(/^[A-Za-z\d+/]{43}=$/)
/** Base64 of 12 bytes. */
const isBaseIv = matching(/^[A-Za-z\d+/]{16}$/)
const isBase64 = matching(/^[A-Za-z\d+/]+={0,2}$/)

const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0
const isMeasure = (value: unknown): value is number =>
  typeof value === 'number' && value >= 0 && value <= Number.MAX_SAFE_INTEGER
/** A thousand hours. No recording or call is longer, so a greater number is not its length. */
const MAX_SECONDS = 3_600_000
export const isDuration = (value: unknown): value is number =>
  isMeasure(value) && value <= MAX_SECONDS
const isWaveform = (value: unknown): value is number[] =>
  Array.isArray(value) && value.every((sample) => isMeasure(sample) && sample <= 255)

/** No file system allows longer names, and a row with a name of a megabyte is slow to read. */
const MAX_NAME_CHARS = 1024
const KEPT_ENDING_CHARS = 256

/** Cuts a long name in the middle. Its ending decides how the file is opened. */
const shortenName = (name: string): string =>
  name.length > MAX_NAME_CHARS
    ? name.slice(0, MAX_NAME_CHARS - KEPT_ENDING_CHARS) + name.slice(-KEPT_ENDING_CHARS)
    : name

/** Type names ignore case, but the values of their parameters may not. */
const withLowerCaseType = (mime: string): string =>
  mime.replace(/^[^;]*/, (type) => type.trim().toLowerCase())

const ifValid = <Value>(value: unknown, isValid: (value: unknown) => value is Value) =>
  isValid(value) ? value : undefined

export function readFileAdded(
  { S: senderDid }: ProtocolEvent,
  content: EventContent | null,
): FileAdded | undefined {
  const file = readFileDescriptor(content?.f)
  return file && mayAnnounceFileId(senderDid, file.id) ? { senderDid, file } : undefined
}

export function readFileInfoChanged({ S, t, info }: ProtocolEvent): FileInfoChanged | undefined {
  const blocks = readFileInfoChanges(info)
  return isFileId(t) && blocks.length ? { senderDid: S, fileId: t, blocks } : undefined
}

export const readFileDeleted = ({ S, t }: ProtocolEvent): FileDeleted | undefined =>
  isFileId(t) ? { senderDid: S, fileId: t } : undefined

/**
 * Returns undefined without a valid id. If the fields needed for a download are unsound, the result
 * has no body (`NO_FILE_BODY`). Other unsound fields are dropped.
 */
export function readFileDescriptor(value: unknown): FileDescriptor | undefined {
  if (!isRecord(value) || !isFileId(value.id)) return undefined
  const { id } = value
  const isOtherFileId = (other: unknown): other is string => isFileId(other) && other !== id
  return {
    id,
    name: shortenName(ifValid(value.name, isNonEmptyString) ?? ''),
    mime: withLowerCaseType(ifValid(value.mime, isNonEmptyString)?.slice(0, MAX_NAME_CHARS) ?? ''),
    size: ifValid(value.size, isCount) ?? 0,
    ...(readBody(value) ?? NO_FILE_BODY),
    ...omitNullish({
      thumb: ifValid(value.thumb, isBase64),
      w: ifValid(value.w, isMeasure),
      h: ifValid(value.h, isMeasure),
      dur: ifValid(value.dur, isDuration),
      wf: ifValid(value.wf, isWaveform),
      info: clampFileInfo(readFileInfo(value.info)),
      cov: ifValid(value.cov, isOtherFileId),
      role: ifValid(value.role, isNonEmptyString),
      of: ifValid(value.of, isOtherFileId),
    }),
  }
}

/** What a member needs to fetch, decrypt and verify a file's bytes. */
export type FileBody = Pick<FileDescriptor, 'chunks' | 'chunkSize' | 'ek' | 'iv' | 'hash'>

export const NO_FILE_BODY: FileBody = { chunks: [], chunkSize: 0, ek: '', iv: '', hash: '' }

function readBody(fields: Record<string, unknown>): FileBody | undefined {
  const { size, chunks, chunkSize, ek, iv, hash } = fields
  if (!isFileKey(ek) || !isBaseIv(iv) || !isChunkHash(hash)) return undefined
  if (!isCount(size) || !isCount(chunkSize) || chunkSize === 0) return undefined
  if (!Array.isArray(chunks) || !chunks.every(isChunkHash)) return undefined
  // Every chunk has its own IV, so an honest list never repeats a hash.
  const count = Math.max(1, Math.ceil(size / chunkSize))
  if (chunks.length !== count || new Set(chunks).size !== count) return undefined
  return { chunks, chunkSize, ek, iv, hash }
}
