import { errorMessageOf, logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import {
  clampFileInfo,
  fileInfoDroppedCount,
  fullFileInfoJSON,
  fullFileInfoRef,
  RECORDING_INFO_SOURCE,
  videoNoteRecordingInfo,
  voiceRecordingInfo,
  withFullFileInfoRef,
} from '@/protocol/events/file-info'
import type { FileDescriptor, InfoBlock } from '@/protocol/types'
import { contentTypeCharset } from '@/text/charset'
import { chunkSizeFor } from '../../chunks/layout'
import type { MediaDescription } from '../../describe/describe-media'
import { withoutExtension } from '../../describe/file-names'
import { normalizeMime, UNKNOWN_MIME } from '../../describe/media-types'
import { stripImageMetadata } from '../../describe/strip-image-metadata'
import { type AnnounceDeps, announceHeld, newFileId } from './announce-file'
import type { ChunkPins } from '../chunk-pins'
import type { FileServiceDeps } from '../deps'
import { completeState, COVER_ROLE, PART_ROLE } from '../file-rows'
import { storeFileBody } from './store-file-body'
import { dropUnusedChunks } from '../stored-chunks'
import type { UnsentChunks } from './unsent-chunks'

export type SendDeps = AnnounceDeps &
  Pick<FileServiceDeps, 'noCrossChatDedup' | 'sending'> & { pins: ChunkPins; unsent: UnsentChunks }

export interface SendFileOptions {
  /** The id under which the file was accepted into the sending rows. Defaults to a new id. */
  fileId?: string
  chunkSize?: number
  /** Sends the file as the cover of the file `of`. Its size is in pixels. */
  cover?: { of: string; w: number; h: number }
  /** Sends the file as a part of the file `of`. `role` is its kind, such as "subtitles". */
  part?: { of: string; role?: string | undefined }
  avatar?: boolean
  /** Marks a voice message, with its length in seconds and its waveform. */
  voice?: { dur: number; wf: readonly number[] }
  /** Marks a video note, with its length in seconds and its outline. */
  note?: { dur: number; shape: string; path: string }
  /** An image to use as an audio file's artwork. */
  artwork?: File
  /** Tags that the user has entered, such as the title. */
  edits?: Record<string, string>
}

/** Encrypts and stores a file, and announces it. Returns its id once the announcement is logged. */
export async function sendFile(
  deps: SendDeps,
  chatId: string,
  file: File,
  options: SendFileOptions = {},
): Promise<string> {
  const { sending, pins } = deps
  const fileId = options.fileId ?? (await newFileId(deps, chatId))
  const usedChunks = new Set<string>()
  const unpin = pins.pin(usedChunks)
  sending.start(fileId)
  try {
    const send = { fileId, chatId, file: await withoutMetadata(file), options }
    await encryptAndAnnounce(deps, send, usedChunks)
  } catch (error) {
    unpin()
    await dropUnusedChunks(deps, usedChunks).catch(
      logError('[FileService] The chunks of a failed send were not removed:'),
    )
    sending.fail(fileId, errorMessageOf(error) ?? String(error))
    throw error
  } finally {
    deps.unsent.forget(fileId).catch(logError('[FileService] A list of unsent chunks was left:'))
  }
  unpin()
  sending.finish(fileId)
  return fileId
}

interface Send {
  fileId: string
  chatId: string
  file: File
  options: SendFileOptions
}

async function withoutMetadata(original: File): Promise<File> {
  const { file, removed } = await stripImageMetadata(original)
  if (removed.length) console.log(`[FileService] метаданные снимка сняты: ${removed.join(', ')}`)
  return file
}

async function encryptAndAnnounce(deps: SendDeps, send: Send, usedChunks: Set<string>) {
  const { fileId, chatId, file, options } = send
  const body = await storeFileBody(deps, {
    file,
    chatId,
    chunkSize: options.chunkSize ?? chunkSizeFor(file.size),
    usedChunks,
    beforeStore: () => deps.unsent.note(fileId, usedChunks),
    onProgress: (bytes) => deps.sending.progress(fileId, bytes),
  })
  const descriptor: FileDescriptor = {
    id: fileId,
    name: file.name,
    mime: normalizeMime(file.type) || UNKNOWN_MIME,
    size: file.size,
    ...body,
    ...(await describeAndSendCompanions(deps, send)),
    ...roleOf(options),
  }
  deps.sending.announcing(fileId)
  await announceHeld(deps, chatId, descriptor, {
    mime: file.type || UNKNOWN_MIME,
    ...omitNullish({ role: options.part?.role }),
    ...completeState(body),
  })
}

function roleOf({ cover, part, avatar }: SendFileOptions): Partial<FileDescriptor> {
  if (cover) return { role: COVER_ROLE, of: cover.of }
  if (part) return { role: PART_ROLE, of: part.of }
  return avatar ? { role: 'avatar' } : {}
}

// ── Description ──

/** Returns the descriptor's media fields, after sending the cover and side file that they name. */
async function describeAndSendCompanions(
  deps: SendDeps,
  send: Send,
): Promise<Partial<FileDescriptor>> {
  const { voice, note } = send.options
  const media = await describe(send)
  const cov = media.cover && (await sendCoverImage(deps, send, media.cover, media))
  const blocks = [...withRecordingInfo(media.info, send.options), ...declaredCharset(send.file)]
  const noteDuration = note && Math.max(1, Math.round(note.dur))
  return omitNullish({
    thumb: media.thumb || undefined,
    w: media.width || undefined,
    h: media.height || undefined,
    dur: voice?.dur ?? (noteDuration || media.duration || undefined),
    wf: voice && [...voice.wf],
    info: await infoWithFullAside(deps, send, blocks),
    cov,
  })
}

async function describe({ file, options }: Send): Promise<MediaDescription> {
  const { cover, part, voice, note, edits, artwork } = options
  if (cover) return { width: cover.w, height: cover.h }
  const { describeMedia } = await import('../../describe/describe-media')
  return describeMedia(file, { edits, artwork, part: !!part, voice: !!voice, note: !!note })
}

function withRecordingInfo(blocks: InfoBlock[] = [], { voice, note }: SendFileOptions) {
  if (voice) return [voiceRecordingInfo()]
  if (!note) return blocks
  const others = blocks.filter(({ t }) => t !== RECORDING_INFO_SOURCE)
  return [videoNoteRecordingInfo(note.shape, note.path), ...others]
}

function declaredCharset({ type }: File): InfoBlock[] {
  const charset = contentTypeCharset(type)
  return charset ? [{ t: 'declared', v: { charset } }] : []
}

// ── Companion files. If one fails, its owner is sent without it. ──

async function sendCoverImage(
  deps: SendDeps,
  { chatId, fileId, file }: Send,
  image: Blob,
  { coverWidth: w = 0, coverHeight: h = 0 }: MediaDescription,
): Promise<string | undefined> {
  const name = withoutExtension(file.name) + (image.type === 'image/png' ? '.png' : '.jpg')
  const cover = new File([image], name, { type: image.type })
  try {
    return await sendFile(deps, chatId, cover, { cover: { of: fileId, w, h } })
  } catch (error) {
    console.warn('[FileService] Не удалось отправить обложку:', error)
    return undefined
  }
}

/** Returns the inline info list. If it cannot hold everything, the full list is sent as a file. */
async function infoWithFullAside(
  deps: SendDeps,
  { chatId, fileId, file }: Send,
  blocks: InfoBlock[],
): Promise<InfoBlock[] | undefined> {
  const dropped = fileInfoDroppedCount(blocks)
  if (!dropped || fullFileInfoRef(blocks)) return clampFileInfo(blocks)
  const json = fullFileInfoJSON(blocks)
  const name = `${withoutExtension(file.name) || 'file'}.info.json`
  const sideFile = new File([json], name, { type: 'application/json' })
  try {
    const sideFileId = await sendFile(deps, chatId, sideFile, { part: { of: fileId } })
    return withFullFileInfoRef(blocks, sideFileId, json)
  } catch (error) {
    console.warn('[FileService] Не удалось отправить файл полной меты:', error)
    console.warn(`[FileService] Полная мета не ушла файлом: потеряно пар ${dropped}`)
    return clampFileInfo(blocks)
  }
}
