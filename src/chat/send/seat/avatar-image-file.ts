import { SingleFlight } from '@/base/single-flight'
import { waitWithin } from '@/base/wait-within'
import { fileRootHash } from '@/files/chunks/hashes'
import { pictureMime } from '@/files/describe/picture-mime'
import { base64ToUint8Array } from '@/protocol/encoding'
import type { ChatContext } from '../../chat-context'

const FILE_SERVICE_WAIT_MS = 2000

const announcements = new SingleFlight<object, string>()

/**
 * Returns the id of the file that carries an identity's picture (base64) in a chat. The file is
 * announced only if the identity has not announced the same picture there before.
 */
export async function avatarImageFileFor(
  { db, fileServiceReady }: Pick<ChatContext, 'db' | 'fileServiceReady'>,
  chatId: string,
  did: string,
  picture: string,
): Promise<string> {
  const service = await waitWithin(fileServiceReady.when(), FILE_SERVICE_WAIT_MS, 'FileService')
  const type = pictureMime(picture)
  const file = new File([base64ToUint8Array(picture)], `avatar.${type.split('/')[1]}`, { type })
  const hash = await fileRootHash(file)
  return announcements.share(db, `${chatId} ${did} ${hash}`, async () => {
    const since = await readableSince(db, chatId)
    const announced = (await db.fileMetadata.where({ hash }).toArray())
      .filter((row) => row.chatId === chatId && row.senderDid === did && row.role === 'avatar')
      .find(({ isDeleted, createdAt }) => !isDeleted && Number(createdAt) >= since)
    return announced?.id ?? service.sendFile(chatId, file, { avatar: true })
  })
}

/**
 * Returns the time (ms) since which all members can read announcements. In an enhanced chat, an
 * announcement is encrypted only for those who are members when it is sent, so each new member
 * needs another one.
 */
export async function readableSince(db: ChatContext['db'], chatId: string): Promise<number> {
  if ((await db.chats.get(chatId))?.encryptionMode !== 'enhanced') return 0
  const seats = await db.getActiveIntroductions(chatId)
  return Math.max(0, ...seats.map(({ introducedAt }) => Number(new Date(introducedAt))))
}
