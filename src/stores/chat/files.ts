import { computed, shallowRef, watch } from 'vue'
import type {
  CommandAnswer,
  CommandParams,
  CommandValues,
  ContractClient,
} from '@/client/contract/types'
import { type PickedFile, pickedFromFile } from '@/files/describe/picked-file'
import type { DownloadOptions } from '@/files/service/downloads'
import { userInfoBlock } from '@/protocol/events/file-info'
import { fileDescription } from '../files/file-descriptions'
import type { FileInChat } from '../files/file-record'
import { nodeFiles, type SendFilesOptions, whenFileService } from '../files/ports'
import { logRefusal } from './refusals'
import { type SendingState, summarizeSendingState } from './sending-state'
import type { FileSendOutcome, VideoNote, VoiceMessage } from './types'
import { watchView } from './watch-view'

export interface FilesDeps {
  contract: ContractClient
  openChatId: () => string | undefined
}

const loadSending = () => import('./file-sending')
const loadRecordingSending = () => import('./recording-sending')

/** Implements sending, downloading, editing and deleting files. */
export function setUpFiles({ contract, openChatId }: FilesDeps) {
  const sendingState = shallowRef<SendingState | null>(null)
  watch(
    openChatId,
    (chat, _, onCleanup) => {
      sendingState.value = null
      if (!chat) return
      const stop = watchView(contract, 'sending', { chat }, ({ sending }) => {
        sendingState.value = summarizeSendingState(sending)
      })
      onCleanup(stop)
    },
    { immediate: true },
  )

  /** Resolves once the files are accepted, before they are stored. See `fileSendOutcome`. */
  async function sendFilesTo(
    chat: string,
    files: readonly PickedFile[],
    text?: string,
    options?: SendFilesOptions,
  ) {
    return (await loadSending()).sendFilesTo(contract, chat, files, text, options)
  }

  /** Like `sendFilesTo`, and by default to the open chat. */
  async function sendFiles(
    files: readonly PickedFile[],
    text?: string,
    options?: SendFilesOptions,
    chat = openChatId(),
  ): ReturnType<typeof sendFilesTo> {
    if (!chat) return { ok: false, code: 'bad-params', message: 'Нет открытого чата' }
    return sendFilesTo(chat, files, text, options)
  }

  const fetchFile = async (params: CommandParams['file.download']) =>
    logRefusal('file.download', await contract.command('file.download', params))

  /** Downloads a file unless it is complete, without keeping its bytes in memory. */
  async function ensureFileHere(
    fileId: string,
    chat: string,
    options?: DownloadOptions,
  ): Promise<void> {
    const record = await fileDescription(fileId, chat)
    if (record?.downloadStatus === 'complete') return
    const node = nodeFiles()
    if (!node) return (await whenFileService()).ensureFile(fileId, chat, undefined, options)
    const answer = await fetchFile({ chat, file: fileId })
    if (!answer.ok && answer.code !== 'timeout') throw new Error(answer.message)
    await node.whenComplete(fileId, chat)
  }

  return {
    /** The progress of the open chat's outgoing files. */
    sendingState: computed(() => sendingState.value),
    sendFilesTo,
    sendFiles,

    /** Sends one file to the open chat. Returns its id, or undefined if it was refused. */
    async sendFile(file: File, text?: string): Promise<string | undefined> {
      const answer = await sendFiles([pickedFromFile(file)], text)
      return answer.ok ? answer.value.fileIds[0] : undefined
    },

    /** Resolves when each of the accepted files has been sent or has failed. */
    fileSendOutcome: async (chat: string, fileIds: readonly string[]): Promise<FileSendOutcome> =>
      (await loadSending()).fileSendOutcome(contract, chat, fileIds),

    /**
     * Sends a recording. Calls `onTaken` once it has been accepted. Resolves once it is stored and will
     * reach the chat by itself, and rejects if it is refused or cannot be stored.
     */
    sendRecording: async (
      chat: string,
      recording: VoiceMessage | VideoNote,
      onTaken: () => void,
    ): Promise<void> =>
      (await loadRecordingSending()).sendRecording(contract, chat, recording, onTaken),

    /** Sends subtitles or an audio track, and then links them to a file that was sent earlier. */
    attachPartTo: async (
      chat: string,
      ofFileId: string,
      file: PickedFile,
      part: { kind: string; lang?: string | undefined },
    ) => (await loadSending()).attachPartTo(contract, chat, ofFileId, file, part),

    getFileMetadata: fileDescription,

    async downloadFile(fileId: string, chat: string): Promise<Blob> {
      const node = nodeFiles()
      if (!node) return (await whenFileService()).downloadFile(fileId, chat)
      await ensureFileHere(fileId, chat)
      return node.bytes(fileId, chat)
    },

    ensureFileHere,
    fetchFile,

    /** Replaces the tags that users have entered for a file. Blank fields are left out. */
    async editFileInfo(
      { id: file, chatId: chat }: FileInChat,
      fields: Record<string, string>,
    ): Promise<CommandAnswer<CommandValues['file.info']>> {
      const info = [userInfoBlock(fields)]
      return logRefusal('file.info', await contract.command('file.info', { chat, file, info }))
    },

    /** Deletes a file for all members. Rejects if the command is refused. */
    async deleteFile({ id: file, chatId: chat }: FileInChat): Promise<void> {
      const answer = await contract.command('file.delete', { chat, file })
      if (!answer.ok) throw new Error(answer.message || `Вложение не отозвано (${answer.code})`)
    },
  }
}
