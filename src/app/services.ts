import { watch } from 'vue'
import { currentIdentity, localUser } from '@/account/current-user'
import { accountVaultPool } from '@/account/vault-pool'
import { logError } from '@/base/errors'
import { sharedChatService } from '@/chat/shared-chat-service'
import { usePresenceStore } from '@/chat/chat-state'
import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { getColdKeyAccess, getColdKeySource } from '@/keys/identity/key-source'
import { followSeatHotKey } from '@/keys/identity/hot-key-lifecycle'
import { getKeyStore } from '@/keys/sealed/key-store'
import { getConnectionManager } from '@/relay/connection-manager'
import { getPoolRouter } from '@/relay/router'
import { db } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import type { AvatarRow } from '@/storage/schema'
import { settingOrDefault } from '@/storage/settings/registry'
import { followLockhold } from '@/shell/account/follow-lockhold'
import { watchLostFiles } from '@/shell/files-in-flight'
import { loadMessaging } from '@/shell/missing-code'
import { followMessages } from '@/shell/notices/follow-messages'
import { unlockKeysIfNeeded, type UnlockPromptDeps, unlockPoolIfNeeded } from '@/shell/key-unlock'
import {
  askForPassword,
  openQuestion,
  silentPrompt,
  unlockAnswered,
  withdrawablePrompt,
} from '@/shell/unlock-prompt'
import { watchOnce } from '@/shell/watch-once'
import { useChatStore } from '@/stores/chat'
import { followLeftBots } from '@/stores/joining-bots'
import './engine-wiring'
import { followLeftRequests } from './left-requests'

// Starts the messaging engine. Load this module only with `import()`, to keep the first load small.

/** Starts connecting to the relays without waiting, since an unreachable one can hang indefinitely. */
export function connectRelays(): void {
  getPoolRouter().followOtherTabs()
  getConnectionManager().initialize().catch(logError('[App] relay connections:'))
}

/** Initializes the chat service. Messaging starts later, as soon as there is an identity. */
export async function startChats(): Promise<void> {
  watchLostFiles()
  followMessages(useChatStore().rowOf)
  watch(
    () => settingOrDefault(localUser()?.settings, 'presenceMode'),
    (mode) => {
      if (mode !== 'economy') return void sharedChatService.opening.refreshPresenceWatchList()
      usePresenceStore().reset()
      // Otherwise, the others would see the user as connected until the next ping is due.
      getPoolRouter().refreshPresence()
    },
  )
  // Loaded after the chat list, which does not need it.
  const [{ startAccount }] = await Promise.all([
    loadMessaging(() => import('./start-account')),
    sharedChatService.initialize(),
  ])
  await startAccount().catch(logError('[App] personal state:'))
  void syncAccountWithExtension()
  followLockhold(async () => {
    await syncAccountWithExtension()
    await sharedChatService.syncAllChats()
  })
  watchOnce(currentIdentity, (identity) => {
    startIdentity(identity).catch(logError('[App] chat services of the identity:'))
  })
}

async function syncAccountWithExtension(): Promise<void> {
  if (getColdKeySource() !== 'lockhold') return
  const { syncIfConnected } = await import('@/account/lockhold/account-sync')
  const synced = await syncIfConnected()
  if (!synced) return
  const { pools, chats } = synced
  console.log(`[App] аккаунт сведён с расширением: пулов ${pools}, чатов ${chats}`)
}

async function startIdentity({ id, did }: AvatarRow): Promise<void> {
  // Otherwise a full disk lets the browser erase the account.
  void sharedChatService.spaceReady.when().then((space) => space.askToPersist())
  await keepKeysUnlocked(id)
  const onSwitched = () => avatarKeyCache.loadFromDB(db, [id])
  // Another of the user's devices may have rotated the hot key while this one was offline.
  await followSeatHotKey({ db, cold: getColdKeyAccess(), onSwitched }, { id, did }).catch(
    logError('[App] hot key of the identity:'),
  )
  await sharedChatService.initializeServices(id)
  followLeftRequests({ hasNode: false })
  followLeftBots()
  // The block list, the chat list and the read marks belong to the current identity.
  watch(
    () => currentIdentity()?.id,
    (next) => next && sharedChatService.ensureReady(next).catch(logError('[App] identity switch:')),
  )
}

/**
 * Asks for the password whenever the keys have become locked. A user who declines is not asked again,
 * but can unlock them from the main screen.
 */
async function keepKeysUnlocked(avatarId: string): Promise<void> {
  const unlockBy = (prompt: UnlockPromptDeps) =>
    unlockKeys(currentIdentity()?.id ?? avatarId, prompt)
  /** Withdraws the latest question, if it is still open. */
  let question: AbortController | undefined
  const ask = (): Promise<void> =>
    (openQuestion.value ??= askOnce().finally(() => (openQuestion.value = undefined)))
  async function askOnce(): Promise<void> {
    question = new AbortController()
    const isUnlocked =
      (await unlockBy(withdrawablePrompt(question.signal))) || (await unlockBy(silentPrompt))
    askForPassword.value = isUnlocked ? undefined : ask
  }
  // Another tab may give the keys a password, and this one could no longer sign without it. Or it takes
  // the password away, and there is nothing to ask any more.
  async function check(): Promise<void> {
    if (await unlockBy(silentPrompt)) {
      askForPassword.value = undefined
      question?.abort()
    } else if (!askForPassword.value) await ask()
  }
  const checkNow = () => void check().catch(logError('[App] Key password not checked:'))
  watchTable('coldKeys', checkNow, db.name)
  // The password may also be typed elsewhere, as for the import of an account.
  getKeyStore().onOpened(() => askForPassword.value && checkNow())

  await ask()
  unlockAnswered.set(true)
}

/** A user who declines to unlock the keys is not asked again for the mailbox key. */
const unlockKeys = async (avatarId: string, prompt: UnlockPromptDeps): Promise<boolean> =>
  (await unlockKeysIfNeeded(avatarId, prompt)) &&
  unlockPoolIfNeeded(await accountVaultPool(), prompt)

export { startMessageSearch } from '@/search/start'
