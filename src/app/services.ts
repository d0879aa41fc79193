import { watch } from 'vue'
import { currentIdentity, localUser } from '@/account/current-user'
import { accountVaultPool } from '@/account/vault-pool'
import { logError } from '@/base/errors'
import { sharedChatService } from '@/chat/shared-chat-service'
import { usePresenceStore } from '@/chat/chat-state'
import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { getColdKeyAccess } from '@/keys/identity/key-source'
import { followSeatHotKey } from '@/keys/identity/hot-key-lifecycle'
import { getConnectionManager } from '@/relay/connection-manager'
import { getPoolRouter } from '@/relay/router'
import { db } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import { settingOrDefault } from '@/storage/settings/defaults'
import { unlockKeysIfNeeded, unlockPoolIfNeeded } from '@/shell/key-unlock'
import { unlockPrompt } from '@/shell/unlock-prompt'
import { watchOnce } from '@/shell/watch-once'
import { startAccount } from './account-wiring'
import './engine-wiring'

// Starts the messaging engine. Load this module only with `import()`, to keep the first load small.

/** Starts connecting to the relays without waiting, since an unreachable one can hang indefinitely. */
export function connectRelays(): void {
  getPoolRouter().followOtherTabs()
  getConnectionManager().initialize().catch(logError('[App] relay connections:'))
}

/** Initializes the chat service. Messaging starts later, as soon as there is an identity. */
export async function startChats(): Promise<void> {
  watch(
    () => settingOrDefault(localUser()?.settings, 'presenceMode'),
    (mode) => {
      if (mode === 'economy') usePresenceStore().reset()
      else void sharedChatService.opening.refreshPresenceWatchList()
    },
  )
  await sharedChatService.initialize()
  await startAccount().catch(logError('[App] personal state:'))
  watchOnce(currentIdentity, (identity) => {
    startIdentity(identity).catch(logError('[App] chat services of the identity:'))
  })
}

async function startIdentity({ id, did }: AvatarRow): Promise<void> {
  // A user who declines to unlock the keys is not asked again for the mailbox key.
  if (await unlockKeysIfNeeded(id, unlockPrompt))
    await unlockPoolIfNeeded(await accountVaultPool(), unlockPrompt)
  const onSwitched = () => avatarKeyCache.loadFromDB(db, [id])
  // Another of the user's devices may have rotated the hot key while this one was offline.
  await followSeatHotKey({ db, cold: getColdKeyAccess(), onSwitched }, { id, did }).catch(
    logError('[App] hot key of the identity:'),
  )
  await sharedChatService.initializeServices(id)
  // The block list, the chat list and the read marks belong to the current identity.
  watch(
    () => currentIdentity()?.id,
    (next) => next && sharedChatService.ensureReady(next).catch(logError('[App] identity switch:')),
  )
}

export { startMessageSearch } from '@/search/start'
