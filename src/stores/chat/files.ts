import { computed, shallowRef, watch } from 'vue'
import type { ContractClient } from '@/client/contract/types'
import { pickedFromFile } from '@/files/describe/picked-file'
import { userInfoBlock } from '@/protocol/events/file-info'
import { fileDescription } from '../files/file-descriptions'
import { nodeFiles, whenFileService } from '../files/ports'
import { logRefusal } from './refusals'
import { type SendingState, summarizeSendingState } from './sending-state'
import type { FileStoreActions } from './types'
import { watchView } from './watch-view'

export interface FilesDeps {
  contract: ContractClient
  openChatId: () => string | undefined
}

const loadSending = () => import('./file-sending')
const loadRecordingSending = () => import('./recording-sending')

/** Implements sending, downloading, editing and deleting files. */
export function setUpFiles({ contract, openChatId }: FilesDeps): FileStoreActions {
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

  const members: FileStoreActions = {
    sendingState: computed(() => sendingState.value),
    sendFilesTo: async (...batch) => (await loadSending()).sendFilesTo(contract, ...batch),
    attachPartTo: async (...part) => (await loadSending()).attachPartTo(contract, ...part),
    fileSendOutcome: async (...sent) => (await loadSending()).fileSendOutcome(contract, ...sent),

    async sendVoiceMessage(bytes, duration, waveform, mime, chat = openChatId()) {
      if (!chat) throw new Error('Not connected')
      const { sendVoiceMessage } = await loadRecordingSending()
      await sendVoiceMessage(contract, chat, bytes, duration, waveform, mime)
    },

    async sendVideoNote(note, chat = openChatId()) {
      if (!chat) throw new Error('Not connected')
      await (await loadRecordingSending()).sendVideoNote(contract, chat, note)
    },

    async sendFiles(files, text, options, chat = openChatId()) {
      if (!chat) return { ok: false, code: 'bad-params', message: 'Нет открытого чата' }
      return members.sendFilesTo(chat, files, text, options)
    },

    async sendFile(file, text) {
      const answer = await members.sendFiles([pickedFromFile(file)], text)
      return answer.ok ? answer.value.fileIds[0] : undefined
    },

    getFileMetadata: fileDescription,

    async downloadFile(fileId, onProgress, givenChat) {
      const chat = givenChat ?? (await requireChatOf(fileId))
      const node = nodeFiles()
      if (!node) return (await whenFileService()).downloadFile(fileId, chat, onProgress)
      await members.ensureFileHere(fileId, chat)
      return node.bytes(fileId, chat)
    },

    async ensureFileHere(fileId, givenChat, options) {
      const record = await fileDescription(fileId, givenChat)
      if (record?.downloadStatus === 'complete') return
      const chat = givenChat ?? record?.chatId
      if (!chat) throw new Error('Not connected')
      const node = nodeFiles()
      if (!node) return (await whenFileService()).ensureFile(fileId, chat, undefined, options)
      const answer = await members.fetchFile({ chat, file: fileId })
      if (!answer.ok && answer.code !== 'timeout') throw new Error(answer.message)
      await node.whenComplete(fileId, chat)
    },

    fetchFile: async (params) =>
      logRefusal('file.download', await contract.command('file.download', params)),

    async editFileInfo(file, fields) {
      const chat = (await fileDescription(file))?.chatId
      if (!chat) return { ok: false, code: 'bad-params', message: 'Нет чата' }
      const info = [userInfoBlock(fields)]
      return logRefusal('file.info', await contract.command('file.info', { chat, file, info }))
    },

    async deleteFile(file) {
      const chat = await requireChatOf(file)
      const answer = await contract.command('file.delete', { chat, file })
      if (!answer.ok) throw new Error(answer.message || `Вложение не отозвано (${answer.code})`)
    },
  }
  return members
}

/** A file's chat is never taken to be the open one: its members would learn of another chat's file. */
async function requireChatOf(fileId: string): Promise<string> {
  const record = await fileDescription(fileId)
  if (!record) throw new Error(`File metadata not found: ${fileId}`)
  return record.chatId
}
