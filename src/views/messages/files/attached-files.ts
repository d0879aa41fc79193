import type { MessageView } from '@/protocol/types'
import { isAttachedTo } from '@/storage/messages/is-attached-to'
import { chatFileDescriptions, fileDescription } from '@/stores/files/file-descriptions'
import type { FileRecord } from '@/stores/files/file-record'

export type MessageWithFiles = Pick<MessageView, 'chatId' | 'senderAvatarId' | 'fileRefs'>

/** A message can name any number of files. A row draws this many at first, and at each request. */
export const FILES_PER_STEP = 50

const NO_REFS: readonly string[] = []
const uniqueRefs = new WeakMap<readonly string[], readonly string[]>()

/** Returns a message's file ids in order, each once. */
export function fileRefsOf({ fileRefs }: Pick<MessageView, 'fileRefs'>): readonly string[] {
  if (!fileRefs?.length) return NO_REFS
  if (!uniqueRefs.has(fileRefs)) uniqueRefs.set(fileRefs, [...new Set(fileRefs)])
  return uniqueRefs.get(fileRefs) ?? NO_REFS
}

/** Returns the record, or undefined if the message only names a file of another sender or chat. */
export const ifAttachedTo = (
  message: MessageWithFiles,
  record: FileRecord | undefined,
): FileRecord | undefined => (record && isAttachedTo(message, record) ? record : undefined)

export const isDeletedIn = (chatId: string, record: FileRecord | undefined): boolean =>
  record?.chatId === chatId && record.isDeleted

/** Returns the file ids that a row shows: all but the deleted ones, unless `showDeleted`. */
export const visibleFileRefs = (
  refs: readonly string[],
  isDeleted: (fileId: string) => boolean,
  showDeleted = false,
): readonly string[] => (showDeleted ? refs : refs.filter((id) => !isDeleted(id)))

/** Reads the records of a message's files in order, without missing, foreign and deleted ones. */
export async function readAttachedFiles(message: MessageWithFiles): Promise<FileRecord[]> {
  const refs = fileRefsOf(message)
  const records = await (refs.length > FILES_PER_STEP
    ? chatFileDescriptions(message.chatId, { includeParts: true })
    : Promise.all(refs.map((id) => fileDescription(id, message.chatId))))
  const byId = new Map(records.map((record) => [record?.id, record]))
  return refs
    .flatMap((id) => ifAttachedTo(message, byId.get(id)) ?? [])
    .filter(({ isDeleted }) => !isDeleted)
}
