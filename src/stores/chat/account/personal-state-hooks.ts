import { logError } from '@/base/errors'
import type { ChatService } from '@/chat/chat-service'
import { getPushBinding } from '@/chat/start/push-binding'
import type { ChangeQueues } from '@/collections/personal/change-queues'
import type { PersonalStateHooks } from '@/collections/personal/hooks'
import { nativePlatform } from '@/platform/native/native-platform'
import { liveQuery } from '@/storage/db/live-query'
import { firstLocalUser } from '@/storage/user/local-user'
import { poolHooks } from './shared-pools'

/** Builds the hooks of `PersonalState` that one engine can serve. */
export function engineHooks(chats: ChatService, queues: ChangeQueues) {
  const { db, state } = chats
  return {
    ...poolHooks(db, chats.wsAdapter.getPoolRouter()),
    setSettingsWriter: queues.bindSettingsWriter,
    setFoldersWriter: queues.bindFoldersWriter,
    setAvatarImageWriter: queues.setAvatarImageWriter,
    setReadWriter: (writer) => state.readPosition.setCollectionWriter(writer),
    advanceReadCursor: (chatId, readAt) => remoteReadAdvance(chats, chatId, readAt),

    async device() {
      const id = (await firstLocalUser(db))?.deviceId
      return id ? { id, ...deviceKind(), push: await getPushBinding(chats) } : null
    },
    async localSettings() {
      const user = await firstLocalUser(db)
      return { values: user?.settings ?? {}, stamps: user?.settingsStamps ?? {} }
    },
    async readMarks(owner) {
      const own = (await db.readCursors.toArray()).filter(({ avatarDid }) => avatarDid === owner)
      return new Map(own.map(({ chatId, lastReadTs }) => [chatId, lastReadTs]))
    },
    async positionTimes() {
      const rows = await db.mediaPositions.toArray()
      return new Map(rows.map(({ fileId, updatedAt }) => [String(fileId), Number(updatedAt)]))
    },
    isVoice: async (fileId) =>
      (await db.messagesView.where({ fileRefs: fileId }).toArray()).some(
        ({ type }) => type === 'voice',
      ),
    onFileChanged: (fileId, listener) =>
      liveQuery(() => db.fileMetadata.get(fileId)).subscribe({
        next: listener,
        error: logError('[ChatStore] A file is not followed:'),
      }).unsubscribe,
  } satisfies Partial<PersonalStateHooks>
}

/** Applies a read mark of another device. In an open chat, the "new messages" divider follows. */
async function remoteReadAdvance(chats: ChatService, chatId: string, readAt: number) {
  await chats.whenServicesUp()
  const { readCursors } = chats.state
  if (readCursors.getOpenedAt(chatId) && readAt > readCursors.position(chatId))
    readCursors.moveOpenSnapshot(chatId, readAt)
  await readCursors.advanceCursor(chatId, readAt, `read-collection-${readAt}`, 'remote')
}

function deviceKind(): { platform: string; name: string } {
  if (nativePlatform.isIOS) return { platform: 'ios', name: 'iPhone' }
  if (nativePlatform.isAndroid) return { platform: 'android', name: 'Android' }
  if (nativePlatform.isDesktopShell) return { platform: 'desktop', name: 'Компьютер' }
  return { platform: 'web', name: 'Браузер' }
}
