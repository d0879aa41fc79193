// Wires pictures, languages and folders to the messaging engine. Loaded with `engine-wiring.ts`.

import { currentIdentity } from '@/account/current-user'
import {
  adoptAnnouncedPictures,
  adoptAvatarImageFile,
} from '@/account/identity/adopt-avatar-image-file'
import { announceAvatarLanguage, followLanguage } from '@/account/identity/languages'
import { adoptAnnouncedNames } from '@/account/identity/profile-changes'
import { accountPorts } from '@/account/ports'
import { logError } from '@/base/errors'
import { SharedRuns } from '@/base/shared-runs'
import { waitWithin } from '@/base/wait-within'
import { chatPorts } from '@/chat/ports'
import { pictureFiles } from '@/chat/rosters/picture-files'
import { avatarPictures } from '@/chat/rosters/pictures'
import { avatarImageFileFor } from '@/chat/send/seat/avatar-image-file'
import { sharedChatService } from '@/chat/shared-chat-service'
import { db } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'

/** The event that names a picture often arrives before the file's announcement. */
const PICTURE_WAIT_MS = 20_000

export function wireIdentities(): void {
  avatarPictures().files = pictureFiles(sharedChatService)

  const picturesAdopted = new SharedRuns(() =>
    adoptAnnouncedPictures({ db, readPicture: readAnnouncedPicture }),
  )
  const namesAdopted = new SharedRuns(() => adoptAnnouncedNames(db))
  const adoptNames = () =>
    namesAdopted.run('').catch(logError('[Avatars] Announced names not adopted:'))
  const adoptPictures = () =>
    void picturesAdopted.run('').catch(logError('[Avatars] Announced pictures not adopted:'))

  chatPorts.fill({
    refreshOwnJoins(chatIds) {
      sharedChatService
        .reissueJoinProof(chatIds, { skipSound: true })
        .catch(logError('[ChatStore] Audit of older chats:'))
      adoptPictures()
      // A join repeats the name, so an old one has to be replaced first.
      void adoptNames().then(() =>
        announceAvatarLanguage({ db, seats: sharedChatService.seatAnnouncer() }, chatIds),
      )
    },
  })

  sharedChatService.state.eventStore.on('PARTICIPANT_INVITED', ({ payload }) => {
    const { did, language, name, nameAt, imageStamp } = currentIdentity() ?? {}
    if (!did || payload.participantDid !== did) return
    // The chats' history may show a newer name and picture than the account file that was imported.
    if (!nameAt && payload.participantName !== name) void adoptNames()
    if (!imageStamp) adoptPictures()
    if (payload.language === language) return
    followLanguage(db, did).catch(
      logError('[Avatars] The language of another device was not adopted:'),
    )
  })

  accountPorts.fill({
    announceAvatarImageFile: ({ chat, owner }, picture) =>
      avatarImageFileFor(sharedChatService, chat, owner, picture),
    applyRemoteAvatarImage: (...record) => adoptAvatarImageFile({ db, readPicture }, ...record),
    onFileChanged: (fileId, listener) =>
      liveQuery(() => db.fileMetadata.get(fileId)).subscribe({
        next: listener,
        error: logError('[Avatars] A picture file is not followed:'),
      }).unsubscribe,
  })
}

/** Does not wait for a file that is unknown: that would hold up the records that follow it. */
const readPicture = async (chatId: string, fileId: string) =>
  (await db.fileMetadata.get(fileId)) && avatarPictures().avatarPictureBytes(chatId, fileId)

/** Returns undefined if nobody who has the file is online. The next connection tries again. */
const readAnnouncedPicture = (chatId: string, fileId: string) =>
  waitWithin(
    avatarPictures().avatarPictureBytes(chatId, fileId),
    PICTURE_WAIT_MS,
    'An announced picture',
  ).catch(() => undefined)
