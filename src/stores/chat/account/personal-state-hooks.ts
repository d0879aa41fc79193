/*
 * Connects PersonalState to the data of this device. The device hooks need only the database and
 * the change queues, so they also work where a node runs the engine; the engine hooks include them
 * and add pools, avatar images, read marks and file changes, which need the chat service. Writers
 * go the other way: they are handed in and bound, so that local changes can reach the collections.
 */
import { logError } from '@/base/errors'
import type { ChatService } from '@/chat/chat-service'
import { getPushBinding } from '@/chat/start/push-binding'
import type { ChangeQueues } from '@/collections/personal/change-queues'
import type { PersonalStateHooks } from '@/collections/personal/hooks'
import { nativePlatform } from '@/platform/native/native-platform'
import type { ChatDatabase } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'
import { firstLocalUser } from '@/storage/user/local-user'
import { poolHooks } from './shared-pools'

/** Builds the hooks of `PersonalState` for what a device stores itself, even behind a local node. */
export function deviceHooks(db: ChatDatabase, queues: ChangeQueues) {
  return {
    setSettingsWriter: queues.bindSettingsWriter,
    setFoldersWriter: queues.bindFoldersWriter,

    async device() {
      const id = (await firstLocalUser(db))?.deviceId
      // Null as long as the local user is missing or has no device id.
      return id ? { id, ...deviceKind(), push: await getPushBinding({ db }) } : null
    },
    async localSettings() {
      const user = await firstLocalUser(db)
      return { values: user?.settings ?? {}, stamps: user?.settingsStamps ?? {} }
    },
    async positionTimes() {
      const rows = await db.mediaPositions.toArray()
      return new Map(rows.map(({ fileId, updatedAt }) => [String(fileId), Number(updatedAt)]))
    },
    // Several messages can refer to the same file, and one voice message among them is enough.
    isVoice: async (fileId) =>
      (await db.messagesView.where({ fileRefs: fileId }).toArray()).some(
        ({ type }) => type === 'voice',
      ),
  } satisfies Partial<PersonalStateHooks>
}

/** Builds the hooks of `PersonalState` for a device that runs the engine itself. */
export function engineHooks(chats: ChatService, queues: ChangeQueues) {
  const { db, state } = chats
  return {
    ...deviceHooks(db, queues),
    ...poolHooks(db, chats.wsAdapter.getPoolRouter()),
    setAvatarImageWriter: queues.setAvatarImageWriter,
    setReadWriter: (writer) => state.readPosition.setCollectionWriter(writer),
    advanceReadCursor: (chatId, readAt) => remoteReadAdvance(chats, chatId, readAt),

    async readMarks(owner) {
      // The map is keyed by chat alone, so a cursor of another avatar in the same chat would
      // overwrite the owner's if it were not filtered out here.
      const own = (await db.readCursors.toArray()).filter(({ avatarDid }) => avatarDid === owner)
      return new Map(own.map(({ chatId, lastReadTs }) => [chatId, lastReadTs]))
    },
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
  // The comparison comes before advanceCursor, so it sees the position from before this mark. With
  // the position at 100, a mark of 150 moves the divider of an open chat, and a mark of 80 leaves
  // it where it is.
  if (readCursors.getOpenedAt(chatId) && readAt > readCursors.position(chatId))
    readCursors.moveOpenSnapshot(chatId, readAt)
  // Called for older marks too, and for chats that are not open. The value 'remote' tells the
  // cursor that the mark came from another device.
  await readCursors.advanceCursor(chatId, readAt, `read-collection-${readAt}`, 'remote')
}

function deviceKind(): { platform: string; name: string } {
  if (nativePlatform.isIOS) return { platform: 'ios', name: 'iPhone' }
  if (nativePlatform.isAndroid) return { platform: 'android', name: 'Android' }
  if (nativePlatform.isDesktopShell) return { platform: 'desktop', name: 'Компьютер' }
  return { platform: 'web', name: 'Браузер' }
}
