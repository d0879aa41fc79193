import type { SpaceValue } from '@/client/contract/types'
import type { MediaCategory } from '@/files/space/usage'

export type ChatStorageInfo = NonNullable<SpaceValue['chats']>[number]

/** The bytes of stored media, by kind and by chat. */
export interface MediaUsage {
  totalBytes: number
  /** The part of the total that two or more chats hold. */
  sharedBytes: number
  perCategory: Record<MediaCategory, number>
  perChat: readonly ChatStorageInfo[]
}

export const usageFromSpaceView = (view: SpaceValue): MediaUsage => ({
  totalBytes: view.usedBytes,
  sharedBytes: view.sharedBytes ?? 0,
  perCategory: view.categories ?? { photos: 0, videos: 0, audio: 0, files: 0 },
  perChat: view.chats ?? [],
})

/** Returns a label for a chat whose title is unknown: its slug, or the start of its id. */
export const storageChatLabel = (chatId: string): string =>
  chatId.split(':')[1] ?? chatId.slice(0, 20)
