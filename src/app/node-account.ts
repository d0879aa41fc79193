// Starts what the account's devices share, when a local node holds the account. Loaded only then.

import { logError } from '@/base/errors'
import { once } from '@/client/contract/once'
import type { NodeClient } from '@/client/contract/types'
import { nodeStickerDeps } from '@/client/node/companions/node-stickers'
import { SeenRemovals } from '@/client/node/companions/seen-removals'
import { nodeGate } from '@/client/node/session/gate'
import { changeQueues } from '@/collections/personal/change-queues'
import type { StorageTarget } from '@/collections/personal/record-store'
import { initPersonalState } from '@/collections/personal/personal-state'
import { pickedFromFile } from '@/files/describe/picked-file'
import { initStickerPackService } from '@/stickers/current-service'
import { StickerPackService } from '@/stickers/service/sticker-pack-service'
import { db } from '@/storage/database'
import { useChatStore } from '@/stores/chat'
import { personalFacade } from '@/stores/chat/account/personal-facade'
import { deviceHooks } from '@/stores/chat/account/personal-state-hooks'
import { pageHooks } from './page-hooks'
import { startRingtones } from './ringtone-wiring'
import { startThemeSync } from './theme-wiring'

/** The storage chats in which the account has been seen to have its seat. */
const seated = new Set<string>()

/** After an import, the node refuses records until it has synced the account's seat. */
async function hasSeat(client: NodeClient, { chat, owner }: StorageTarget): Promise<boolean> {
  if (nodeGate.state().kind !== 'open') return false
  if (seated.has(chat)) return true
  const members = await once(client, 'members', { chat }).catch(() => undefined)
  if (members?.active.some(({ did }) => did === owner)) seated.add(chat)
  return seated.has(chat)
}

/** Call once the node has named its account. */
export async function startNodeAccount(client: NodeClient): Promise<void> {
  // The folders and settings of somebody who used this page before it had a node stay here.
  const mayPublishMissing = (await db.avatars.count()) === 0
  const removals = new SeenRemovals()
  const facade = personalFacade(client, {
    canWrite: (target) => hasSeat(client, target),
    isCaughtUp: () => mayPublishMissing,
    removals: async ({ name, ...target }) => removals.of(target, name),
    onRemovals: () => () => {},
  })
  initPersonalState({
    ...deviceHooks(db, changeQueues),
    ...pageHooks,
    facade: {
      ...facade,
      watchCollection: (target, name, listener) =>
        facade.watchCollection(target, name, (values) => {
          removals.take(target, name, values)
          listener(values)
        }),
    },
    // The node keeps and shares the read marks.
    setReadWriter() {},
    readMarks: async () => new Map(),
    async advanceReadCursor() {},
  })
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
