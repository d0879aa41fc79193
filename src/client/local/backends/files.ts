/*
 * Carries out file commands through the chat's file service and supplies file facts to the
 * screens. Sending waits for that service, while the other commands fail at once if it is absent.
 * Outgoing attachments become `File` objects before the engine accepts them.
 */
import { omitNullish } from '@/base/values'
import type { ChatService } from '@/chat/chat-service'
import { autoDownloadContextOf } from '@/files/auto/auto-download-decision'
import { pickedBytes } from '@/files/describe/picked-file'
import type { FileService } from '@/files/service/file-service'
import { HotKeyPendingError } from '@/keys/identity/hot-key-pending'
import { readFileInfoChanges } from '@/protocol/events/file-info'
import type { CommandParams, ContractAttachment } from '../../contract/types'
import type { FilesSource } from '../deps'
import { requireRight } from './require-right'

/** Implements the file commands on top of the in-page engine. */
export function fileCommands(chats: ChatService) {
  // Looks the service up at every call, because it may be set after the commands were built.
  function files(notStarted = 'Файловая служба не поднята'): FileService {
    if (!chats.fileService) throw new Error(notStarted)
    return chats.fileService
  }
  return {
    /** Returns the file ids, in the order of the attachments. */
    async sendFiles({
      chat,
      text,
      format,
      attachments,
      artwork,
      title,
      artist,
      edits,
      voice,
      note,
    }: CommandParams['file.send']) {
      await chats.whenFileService()
      await requireRight(chats, chat, 'mayPost')
      // Checked before any attachment is read, so a chat that awaits another device costs no file
      // work.
      if (chats.keys.hotKeyPending.awaitsOtherDevice(chat)) throw new HotKeyPendingError(chat)
      // `files` and `parts` keep the order of `attachments`, so equal indexes belong together. One
      // unreadable attachment rejects the whole send before the engine sees it.
      return chats.acceptFileSend({
        chatId: chat,
        files: await Promise.all(attachments.map(attachmentToFile)),
        parts: attachments.map(({ part }) => part),
        ...omitNullish({ text, format, title, artist, edits, voice, note }),
        ...(artwork && { artwork: await attachmentToFile(artwork) }),
      })
    },
    // `async` turns the throw of `files()` into a rejected promise.
    downloadFile: async ({ file, chat }: CommandParams['file.download']) =>
      files().ensureFile(file, chat),
    editFileInfo: async ({ chat, file, info }: CommandParams['file.info']) =>
      files().publishInfoBlocks(chat, file, readFileInfoChanges(info)),
    deleteFile: async ({ file, chat }: CommandParams['file.delete']) =>
      files('Служба файлов не поднята').sendFileDeleted(file, chat),
  }
}

export async function attachmentToFile({
  name,
  mime,
  bytes,
}: Pick<ContractAttachment, 'name' | 'mime' | 'bytes'>): Promise<File> {
  // This check also narrows the type of `bytes` for the call below.
  if (bytes.kind !== 'blob' && bytes.kind !== 'path')
    throw new Error(`Окно читает только блоб и путь, а не ${bytes.kind}`)
  return pickedBytes({ name, mime, source: bytes })
}

export const filesSource = (chats: ChatService): FilesSource => ({
  db: chats.db,
  // Yields undefined while the service is down, where the commands would throw.
  holdersOf: (chat, file) => chats.fileService?.holdersOf(chat, file),
  stalledOf: (chat, file) => chats.fileService?.liveStallOf(chat, file),
  autoSkipContext: () => autoDownloadContextOf(chats.ports.identity.settings()),
})
