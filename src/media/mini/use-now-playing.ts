import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { omitNullish } from '@/base/values'
import { translate } from '@/locales'
import { infoTagsOf } from '@/protocol/events/info-tags'
import { isVoiceRecordingName } from '@/stores/chat/recording-name'
import type { FileRecord } from '@/stores/files/file-record'
import { useFileMetadata } from '@/stores/files/use-file-metadata'
import { announceWidgetArt } from '../now-playing/announce-track'
import { readThumbnail } from '../pictures/read-thumbnail'
import { useCoverUrl } from '../pictures/use-cover-url'
import { type AudioPlayer, useAudioPlayer } from '../player/use-audio-player'
import { mediaPorts } from '../ports'
import { messageIdOfFile } from './message-id-of-file'

/** What the mini player shows about the current track. */
export interface NowPlaying {
  fileId: string
  chatId: string
  title: string
  artist?: string
  coverUrl?: string
  /** The message that carries the track. */
  messageId?: string
}

/** Describes the player's current track, and stops the player when the track's file is deleted. */
export function useNowPlaying(): {
  nowPlaying: ComputedRef<NowPlaying | undefined>
  /** The file of `nowPlaying`. */
  file: ComputedRef<FileRecord | undefined>
  player: AudioPlayer
} {
  const player = useAudioPlayer()
  const fileIds = computed(() => (player.currentFileId ? [player.currentFileId] : []))
  // Behind a local node, the track's chat may not be open.
  const chatIds = computed(() => (player.currentChatId ? [player.currentChatId] : []))
  const records = useFileMetadata(fileIds, chatIds)
  /** While the next track's record loads, the previous one stays, so that nothing flickers. */
  const file = computed<FileRecord | undefined>((previous) => {
    const id = player.currentFileId
    if (!id) return undefined
    return records.isLoaded(id) ? records.get(id) : previous
  })

  watch(file, (now, before) => {
    // If a whole chat is deleted, its files are not marked as deleted but gone.
    const deleted = now ? now.isDeleted && now : before
    if (deleted && deleted.id === player.currentFileId) player.stop()
  })

  // A thumbnail can arrive after the rest of the record.
  watch(
    () => [file.value?.id, file.value?.thumb],
    () => file.value && void announceWidgetArt(file.value.id, player.currentKind, file.value),
    { immediate: true },
  )

  const coverUrl = useCoverUrl(
    () => file.value?.coverFileId,
    () => file.value?.chatId ?? '',
    { mayDownload: true },
  )
  const messageId = useMessageId(file)

  const nowPlaying = computed<NowPlaying | undefined>(() => {
    if (!file.value || file.value.isDeleted) return undefined
    const { id, chatId, name, info, thumb, senderDid } = file.value
    const { title, artist } = isVoiceRecordingName(name)
      ? {
          title: translate('voice.now_playing'),
          artist: mediaPorts.get().personName?.(chatId, senderDid),
        }
      : infoTagsOf(info)
    return {
      fileId: id,
      chatId,
      title: title?.trim() || name,
      ...omitNullish({
        artist: artist?.trim() || undefined,
        coverUrl: coverUrl.value ?? readThumbnail(thumb)?.url,
        messageId: messageId.value,
      }),
    }
  })
  return { nowPlaying, file, player }
}

function useMessageId(file: ComputedRef<FileRecord | undefined>) {
  const messageId = shallowRef<string>()
  watch(
    () => file.value?.id,
    async (fileId, _, onCleanup) => {
      messageId.value = undefined
      if (!fileId || !file.value) return
      let isOver = false
      onCleanup(() => (isOver = true))
      const found = await messageIdOfFile(file.value.chatId, fileId)
      if (!isOver) messageId.value = found
    },
    { immediate: true },
  )
  return messageId
}
