import { watch } from 'vue'
import { currentIdentity, localUser } from '@/account/current'
import { accountVaultPool } from '@/account/vault-pool'
import { sharedChatService } from '@/chat/shared'
import { usePresenceStore } from '@/chat/state'
import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { getColdKeyAccess } from '@/keys/identity/holder'
import { followSeatHotKey } from '@/keys/identity/hot-key-lifecycle'
import { translate } from '@/locales'
import { getConnectionManager } from '@/relay/connection-manager'
import { db } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import { settingOrDefault } from '@/storage/settings/defaults'
import { confirmDialog } from '@/shell/dialogs/queue'
import { showToast } from '@/shell/dialogs/toast'
import { type UnlockScreen, unlockKeysIfNeeded, unlockPoolIfNeeded } from '@/shell/key-unlock'
import { watchOnce } from '@/shell/watch-once'

// Imported on demand only: with it comes all that sends, receives and syncs.

/** Not awaited by anybody: a relay may swallow packets for as long as it likes. */
export function connectRelays(): void {
  getConnectionManager()
    .initialize()
    .catch((error: unknown) => console.error('[App] relay connections:', error))
}

/** Lets messages come and go as soon as there is an identity, which it does not wait for. */
export async function startChats(): Promise<void> {
  watch(
    () => settingOrDefault(localUser()?.settings, 'presenceMode'),
    (mode) => {
      if (mode === 'economy') usePresenceStore().reset()
      else void sharedChatService.opening.refreshPresenceWatchList()
    },
  )
  await sharedChatService.initialize()
  watchOnce(currentIdentity, (identity) => {
    startIdentity(identity).catch((error: unknown) =>
      console.error('[App] chat services of the identity:', error),
    )
  })
}

async function startIdentity({ id, did }: AvatarRow): Promise<void> {
  // Whoever leaves the keys locked is not asked once more for the mailbox.
  if (await unlockKeysIfNeeded(id, screen))
    await unlockPoolIfNeeded(await accountVaultPool(), screen)
  const onSwitched = () => avatarKeyCache.loadFromDB(db, [id])
  // Another device of the person may have changed the key while this one was away.
  await followSeatHotKey({ db, cold: getColdKeyAccess(), onSwitched }, { id, did }).catch(
    (error: unknown) => console.error('[App] hot key of the identity:', error),
  )
  await sharedChatService.initializeServices(id)
}

const screen: UnlockScreen = {
  t: translate,
  present: confirmDialog.present,
  toast: showToast,
}

export { startMessageSearch } from '@/search/start'
