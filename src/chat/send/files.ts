import { errorMessageOf } from '@/base/errors'
import { omitNullish } from '@/base/values'
import { PART_ROLE } from '@/files/service/file-rows'
import type { FileService } from '@/files/service/file-service'
import type { SendFileOptions } from '@/files/service/send/send-file'
import { keepPageNote } from '@/platform/tabs/page-notes'
import { microsToDate, nowMicroseconds } from '@/protocol/time'
import type { InfoReference, MessageFormat } from '@/protocol/types'
import { orderKeyOf } from '@/storage/messages/order'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { readOwnStanding } from '../membership/read-own-standing'
import { sendMessageWithFiles } from './messages'
import { whenKeysOpen } from './when-keys-open'

/** Marks a file as a part of another: one earlier in the batch (`ofIndex`), or one already sent. */
export interface BatchPart {
  ofIndex?: number
  of?: string
  role?: string
  lang?: string
}

/** A batch of files. `artwork`, `edits`, `title` and `artist` apply only to a batch of one. */
export interface FileSendRequest extends Pick<
  SendFileOptions,
  'artwork' | 'edits' | 'voice' | 'note'
> {
  chatId: string
  text?: string
  format?: MessageFormat
  files: readonly File[]
  /** One entry for each of `files`. */
  parts?: readonly (BatchPart | undefined)[]
  title?: string
  artist?: string
}

interface BatchEntry {
  id: string
  file: File
  part?: BatchPart & { of: string }
}

/**
 * A batch's message is dated when the user sends it, so that it stands above what they write while its files
 * are being prepared. If that takes longer than this, the message is dated when they are ready, or it would
 * appear far above what the others have read by then.
 */
const KEEPS_PLACE_MS = 60_000

/**
 * Begins the key of a note that names files which the next page deletes if this one is closed: those of a
 * batch until its message follows, and those of a deleted message.
 */
export const UNFINISHED_BATCH_PREFIX = 'kiv-unfinished-batch:'

export function requireFileService({ fileService }: Pick<ChatContext, 'fileService'>): FileService {
  if (!fileService) throw new Error('FileService not initialized — connect to a chat first')
  return fileService
}

/** Returns the files' ids and sends the batch in the background; see `sendingRows`. */
export async function acceptFileSend(
  context: ChatContext,
  request: FileSendRequest,
): Promise<string[]> {
  const service = requireFileService(context)
  const { chatId, files, parts = [] } = request
  const ts = nowMicroseconds()
  // If the relay's clock is still unknown, it must not move the message past what is written meanwhile.
  const acceptedAt = { ts, clockOffset: clockOffsets.offsetFor(ts, chatId) ?? 0 }
  const ids = await Promise.all(files.map(() => service.newFileId(chatId)))
  const entries = files.map((file, index): BatchEntry => {
    const part = parts[index]
    const of = part?.ofIndex === undefined ? part?.of : ids[part.ofIndex]
    return { id: ids[index]!, file, ...(of && { part: { ...part, of } }) }
  })
  context.sendingRows.accept(
    entries.map(({ id, file: { name, size } }) => ({ id, chatId, name, size })),
  )
  // Observers take a batch whose rows have all ended as final, so one row waits for the message.
  const endBatch = context.sendingRows.deferEnd(ids.at(-1) ?? '')
  void runFileSend(context, service, request, entries, { acceptedAt, endBatch }).finally(endBatch)
  return ids
}

async function runFileSend(
  context: ChatContext,
  service: FileService,
  request: FileSendRequest,
  entries: readonly BatchEntry[],
  {
    acceptedAt,
    endBatch,
  }: { acceptedAt: { ts: number; clockOffset: number }; endBatch: () => void },
): Promise<void> {
  const { chatId, text = '', format, voice } = request
  await whenKeysOpen(context, chatId)
  const ids = entries.map(({ id }) => id)
  const endNote = keepPageNote(UNFINISHED_BATCH_PREFIX + ids[0], { chatId, ids })
  const sent = await sendEach(context, service, request, entries)
  await describeBatchParts(service, chatId, sent)
  const fileIds = sent.flatMap(({ id, part }) => (part ? [] : id))
  // Before the message, because the files that it names must not be deleted.
  endNote()
  if (!fileIds.length) return
  try {
    // The user can lose their seat during a long upload, and nobody would get the message.
    const speaker = await context.identities.findSpeaker(chatId)
    const { mayPost } = await readOwnStanding(context, chatId, speaker?.did)
    if (!mayPost) throw new Error('The user may no longer write in the chat')
    const type = voice ? 'voice' : 'text'
    const seat =
      speaker && (await context.db.getJoinedIntroduction(chatId, speaker.id, speaker.did))
    // Newcomers drop what somebody wrote before joining, and the join may have had to wait for the keys, too.
    const wasMember = seat && seat.introducedAt < microsToDate(orderKeyOf(acceptedAt))
    const keepsPlace = wasMember && nowMicroseconds() - acceptedAt.ts < KEEPS_PLACE_MS * 1000
    await sendMessageWithFiles(context, text, fileIds, chatId, {
      type,
      format,
      ...(keepsPlace && { time: acceptedAt }),
      // If the page is closed from then on, the next one must not say that the files were not sent.
      onStored: endBatch,
    })
  } catch (error) {
    for (const { id } of sent) context.sendingRows.fail(id, errorMessageOf(error) ?? String(error))
    console.error('[ChatService] Сообщение с вложениями не ушло:', error)
  }
}

/** Sends the files one after another, and returns those that were announced. */
async function sendEach(
  context: Pick<ChatContext, 'sendingRows'>,
  service: FileService,
  { chatId, artwork, title, artist, edits, voice, note }: FileSendRequest,
  entries: readonly BatchEntry[],
): Promise<BatchEntry[]> {
  const tags =
    entries.length === 1 ? { artwork, edits: omitNullish({ title, artist, ...edits }) } : {}
  const sent: BatchEntry[] = []
  for (const entry of entries) {
    const { id: fileId, file, part } = entry
    if (part?.ofIndex !== undefined && !sent.some(({ id }) => id === part.of)) {
      context.sendingRows.fail(fileId, 'Вложение, частью которого это является, не ушло')
      continue
    }
    try {
      await service.sendFile(chatId, file, omitNullish({ fileId, part, voice, note, ...tags }))
      sent.push(entry)
    } catch (error) {
      console.error('[ChatService] Вложение не ушло:', file.name, error)
    }
  }
  return sent
}

/** Links each file of the batch to its parts in the same batch. */
async function describeBatchParts(
  service: FileService,
  chatId: string,
  sent: readonly BatchEntry[],
): Promise<void> {
  for (const owner of sent) {
    const links = sent.flatMap(({ id, part }): InfoReference[] =>
      part?.of === owner.id
        ? [{ k: part.role || PART_ROLE, id, ...omitNullish({ lang: part.lang }) }]
        : [],
    )
    if (!links.length) continue
    await service.publishPartLinks(chatId, owner.id, links).catch((error: unknown) => {
      console.error('[ChatService] Ссылки на части из пачки не объявлены:', owner.id, error)
    })
  }
}

/** Sends one file and, unless `silent`, a message that carries it. Returns the file's id. */
export async function sendFile(
  context: ChatContext,
  file: File,
  { chatId, message = '', silent }: { chatId: string; message?: string; silent?: boolean },
): Promise<string> {
  const service = await context.fileServiceReady.when()
  const fileId = await service.sendFile(chatId, file)
  if (!silent) await sendMessageWithFiles(context, message, [fileId], chatId)
  return fileId
}

export const downloadFileFromChat = async (
  context: ChatContext,
  fileId: string,
  chatId: string,
): Promise<Blob> => requireFileService(context).downloadFile(fileId, chatId)
