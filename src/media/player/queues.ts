import type { QueueSource } from '@/client/contract/types'
import { isVoiceRecording } from '@/protocol/events/file-info'
import { isPersonBlocked } from '@/stores/blocked-list'
import { useChatStore } from '@/stores/chat'
import { chatFileDescriptions } from '@/stores/files/file-descriptions'
import type { FileRecord } from '@/stores/files/file-record'
import { isOffline } from '@/stores/files/is-offline'
import { mediaPorts } from '../ports'
import { PlayQueue, type PlayQueueDeps, type QueuedFile } from './play-queue'
import { songTrack, voiceTrack } from './tracks'
import type { Track, TrackKind } from './types'

const pageFiles: Pick<PlayQueueDeps, 'ensure' | 'isOffline'> = {
  ensure: ({ id, chatId }, background) => useChatStore().ensureFileHere(id, chatId, { background }),
  isOffline,
}

/** The voice messages or the sound files of a track's chat. New ones join the queue while it plays. */
export const chatQueue = ({ chatId, kind }: Pick<Track, 'chatId' | 'kind'>): PlayQueue =>
  new PlayQueue({
    ...pageFiles,
    list: async () => soundsOf(await chatFileDescriptions(chatId), kind),
    toTrack: kind === 'voice' ? voiceTrackOf : songTrack,
    source: { kind: 'chat', chat: chatId },
  })

const voiceTrackOf = (file: QueuedFile): Track =>
  voiceTrack(file, mediaPorts.get().personName?.(file.chatId, file.senderDid))

/** The sound files of a playlist, in its order. */
export const listQueue = (
  readFiles: () => Promise<readonly QueuedFile[]>,
  source: QueueSource | undefined,
): PlayQueue =>
  new PlayQueue({
    ...pageFiles,
    list: async () => (await readFiles()).filter(isSoundFile),
    toTrack: songTrack,
    source,
    keepsOrder: true,
  })

type SoundRow = Pick<
  FileRecord,
  'mime' | 'isDeleted' | 'senderDid' | 'info' | 'waveform' | 'announcedAtMs' | 'createdAt'
>

/**
 * In the order of their messages, without those of blocked people. A row's creation time is when it
 * reached this device, which after a history sync says nothing about the order.
 */
export function soundsOf<Row extends SoundRow>(files: readonly Row[], kind: TrackKind): Row[] {
  const isOfKind =
    kind === 'voice' ? (row: Row) => isVoiceRecording(row.info, row.waveform) : isSoundFile
  return files
    .filter((file) => !file.isDeleted && !isPersonBlocked(file.senderDid) && isOfKind(file))
    .sort((a, b) => timeOf(a) - timeOf(b))
}

const isSoundFile = ({ mime }: Pick<FileRecord, 'mime'>): boolean => mime.startsWith('audio/')

const timeOf = ({ announcedAtMs, createdAt }: SoundRow): number =>
  announcedAtMs ?? createdAt.getTime()
