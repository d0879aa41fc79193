// Starts what the account's devices share, when a local node holds the account. Loaded only then.

import { logError } from '@/base/errors'
import { describeThisDevice } from '@/chat/devices/this-device'
import type { NodeClient } from '@/client/contract/types'
import { nodeStickerDeps } from '@/client/node/companions/node-stickers'
import { nodeGate } from '@/client/node/session/gate'
import { accountRecords } from '@/collections/personal/account-records'
import { initPersonalState } from '@/collections/personal/personal-state'
import { pickedFromFile } from '@/files/describe/picked-file'
import { initStickerPackService } from '@/stickers/current-service'
import { StickerPackService } from '@/stickers/service/sticker-pack-service'
import { db } from '@/storage/database'
import { useChatStore } from '@/stores/chat'
import { NodeCollections } from '@/stores/chat/account/node-collections'
import { startRingtones } from './ringtone-wiring'
import { sharedThings } from './shared-things'
import { startThemeSync } from './theme-wiring'

/** Call once the node has named its account. */
export async function startNodeAccount(client: NodeClient): Promise<void> {
  // The folders and settings of somebody who used this page before it had a node stay here.
  const mayPublishMissing = (await db.avatars.count()) === 0
  const isOpen = () => nodeGate.state().kind === 'open'
  const collections = new NodeCollections({ client, isOpen, mayPublishMissing })
  accountRecords.connect(collections, collections.watchAccount)
  initPersonalState(accountRecords, () => describeThisDevice(db), sharedThings())
  const sendFile = (chat: string, file: File) =>
    useChatStore().sendFilesTo(chat, [pickedFromFile(file)])
  const stickers = new StickerPackService(nodeStickerDeps({ client, db, sendFile }))
  initStickerPackService(stickers)
  const repairFailed = logError('[ChatService] Sticker pack repair failed:')
  stickers.repairInstalledPacks().catch(repairFailed)
  // The link may have gone while a pack was being published.
  const publishPending = () => void stickers.retryPendingManifests().catch(repairFailed)
  publishPending()
  client.onReopen(publishPending)
  startThemeSync()
  startRingtones().catch(logError('[Ringtones] Not started:'))
}
