// Wires pictures, languages and folders to the messaging engine. Loaded with `engine-wiring.ts`.

import { adoptAvatarImageFile } from '@/account/adopt-avatar-image-file'
import { currentIdentity } from '@/account/current-user'
import { announceAvatarLanguage } from '@/account/languages'
import { accountPorts } from '@/account/ports'
import { logError } from '@/base/errors'
import { chatPorts } from '@/chat/ports'
import { pictureFiles } from '@/chat/rosters/picture-files'
import { avatarPictures } from '@/chat/rosters/pictures'
import { avatarImageFileFor } from '@/chat/send/seat/avatar-image-file'
import { sharedChatService } from '@/chat/shared-chat-service'
import { db } from '@/storage/database'

export function wireIdentities(): void {
  avatarPictures().files = pictureFiles(sharedChatService)

  chatPorts.fill({
    refreshOwnJoins(chatIds) {
      sharedChatService
        .reissueJoinProof(chatIds, { skipSound: true })
        .catch(logError('[ChatStore] Audit of older chats:'))
      void announceAvatarLanguage({ db, seats: sharedChatService.seatAnnouncer() }, chatIds)
    },
  })

  accountPorts.fill({
    async announceAvatarImageFile(chatId, picture) {
      const did = currentIdentity()?.did
      return did && avatarImageFileFor(sharedChatService, chatId, did, picture)
    },
    applyRemoteAvatarImage: (...record) => adoptAvatarImageFile({ db, readPicture }, ...record),
  })
}

/** Does not wait for a file that is unknown: that would hold up the records that follow it. */
const readPicture = async (chatId: string, fileId: string) =>
  (await db.fileMetadata.get(fileId)) && avatarPictures().avatarPictureBytes(chatId, fileId)
