import { combineStops } from '@/base/combine-stops'
import { applyPendingTheme } from '@/account/snapshot/merge-snapshot'
import { VAULT_FILE } from '@/account/snapshot/vault-snapshot'
import { VaultService } from '@/account/snapshot/vault-service'
import { accountPorts } from '@/account/ports'
import { ensureSyncChat } from '@/account/sync-chat'
import { logError } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import { SharedRuns } from '@/base/shared-runs'
import type {
  AccountPlace,
  AccountRecords,
  SharedAccount,
} from '@/collections/personal/account-records'
import { AccountSyncSwitch } from '@/collections/personal/account-sync'
import type { PersonalState } from '@/collections/personal/personal-state'
import { SETTINGS } from '@/collections/personal/shared-settings'
import type { PersonalRecordBody, StorageTarget } from '@/collections/personal/record-store'
import { liveQuery } from '@/storage/db/live-query'
import { firstLocalUser } from '@/storage/user/local-user'
import type { ChatService } from '../chat-service'
import type { AccountPort, AccountValue } from '../ports'
import { BLOCKED, chatOfBlockKey } from './blocks'
import type { Identity } from './chat-list-sync'
import { CHATS_COLLECTION } from './chat-record'
import { moveRecords } from './move-records'
import { PageCollections } from './page-collections'
import { syncChatDeps, vaultDeps } from './storage-deps'

/** How long the account's other devices may take to send its settings. Then the device's own apply. */
const SETTINGS_WAIT_MS = 60_000
/** The same if none of them is heard. */
const SILENCE_MS = 10_000

const chatsOf = (keys: Iterable<string>): string[] =>
  Array.from(keys).flatMap((key) => chatOfBlockKey(key) ?? [])

/** The account's storage: its storage chat, the collections in it, and the sync switch. */
export class AccountStorage implements AccountPort {
  readonly #switch = new AccountSyncSwitch()
  readonly #changed = new Listeners('[AccountStorage] A listener failed:')
  #syncChatId: string | undefined
  #isCaughtUp = false
  /** When the account was added to this device (ms), if that was just before or after the page started. */
  #addedAt = -Infinity
  /** The previous storage chat, while its records are being moved. */
  #formerChatId: string | undefined
  readonly #moves = new SharedRuns(() => this.#moveRecords())
  /** The snapshots that the account's devices exchange. */
  readonly vault: VaultService
  readonly collections: PageCollections

  constructor(
    private readonly chats: ChatService,
    private readonly records: AccountRecords,
    readonly personalState: () => PersonalState | null,
    /** Calls the listener when the user switches to another identity. Returns a stop function. */
    private readonly onIdentityChanged: (listener: () => void) => () => void,
  ) {
    this.vault = new VaultService(vaultDeps(chats, this))
    this.collections = new PageCollections(chats)
  }

  /** Follows the local user's row, which other tabs change too. Returns a stop function. */
  async start(): Promise<() => void> {
    const { db, collections, keys } = this.chats
    await this.#readUser()
    // A device that never finds another one online must not wait after each start. After an import, the storage
    // chat has yet to be found.
    this.#addedAt = this.#syncChatId ? -Infinity : Date.now()
    const refresh = () => void this.#readUser().catch(logError('[AccountStorage] User not read:'))
    return combineStops(
      liveQuery(() => firstLocalUser(db)).subscribe({
        next: refresh,
        error: logError('[AccountStorage] The user is not followed:'),
      }).unsubscribe,
      collections.onSettled((chatId) => {
        if (chatId !== this.#syncChatId) return
        if (!this.#isCaughtUp)
          this.#markCaughtUp(chatId).catch(logError('[AccountStorage] Catch-up not stored:'))
        this.#moveSoon()
      }),
      // The chat could not be made while the keys were locked.
      keys.keyStore.onOpened(() => {
        if (!this.#syncChatId) this.#changed.emit()
        this.#moveSoon()
      }),
      this.onChanged(this.#followSnapshots),
      this.onSyncSwitch(this.#followSnapshots),
      () => this.vault.stop(),
    )
  }

  syncEnabled = this.#switch.accountSyncEnabled
  onSyncSwitch = this.#switch.onAccountSyncSwitch
  isCaughtUp = (): boolean => this.#isCaughtUp
  awaitsSettings = (): boolean =>
    !this.records.isInStep(SETTINGS) &&
    this.syncEnabled() &&
    Date.now() - this.#addedAt < SETTINGS_WAIT_MS &&
    !this.#isAlone()
  onChanged = (listener: () => void): (() => void) => this.#changed.add(listener)

  publishDevice = async (): Promise<void> => this.personalState()?.publishDevice()

  async setSyncEnabled(crossDeviceSync: boolean): Promise<void> {
    const { db } = this.chats
    const user = await firstLocalUser(db)
    if (!user) throw new Error('Локального пользователя нет: переключать нечего')
    await db.updateLocalUserSettings(user.id, { crossDeviceSync })
    await this.#readUser()
  }

  async storageChat(identity: Identity): Promise<string> {
    const chatId = await ensureSyncChat(syncChatDeps(this.chats), identity)
    if (chatId !== this.#syncChatId) await this.#readUser()
    return chatId
  }

  async startStorage(): Promise<void> {
    const identity = this.chats.ports.identity.current()
    if (!identity) return
    const chatId = await this.storageChat(identity)
    this.vault.startWatching(chatId)
    await this.collections.takeSeat(identity, chatId)
  }

  scheduleVaultUpdate = (): void => this.vault.scheduleVaultUpdate()
  saveVaultLater = (): void => this.vault.saveLater()

  async takeServiceFile(chatId: string, fileId: string, name: string): Promise<void> {
    if (name === VAULT_FILE) return this.vault.onVaultFileArrived(chatId, fileId)
    // Themes are sent into other chats too.
    if (chatId !== this.#syncChatId) return
    if (await accountPorts.get().themes?.pullFromSyncChat()) await applyPendingTheme(this.chats.db)
  }

  /** Calls the listener now, and whenever the account may have changed. Returns a stop function. */
  watchAccount = (listener: (account: SharedAccount) => void): (() => void) => {
    const tells = new SharedRuns(async () => {
      const target = await this.#target()
      listener({ target, syncing: this.syncEnabled(), isCaughtUp: this.isCaughtUp() })
    })
    const tell = () => void tells.run('').catch(logError('[AccountStorage] Account not named:'))
    tell()
    return combineStops(this.onIdentityChanged(tell), this.onSyncSwitch(tell), this.onChanged(tell))
  }

  async #target(): Promise<StorageTarget | undefined> {
    const identity = this.chats.ports.identity.current()
    if (!identity?.did) return undefined
    const failed = logError('[AccountStorage] The account has no storage chat yet:')
    const chat = await this.storageChat(identity).catch(failed)
    return chat ? { chat, owner: identity.did } : undefined
  }

  value = (place: AccountPlace, key: string) => this.collections.value(place, key)
  removals = (place: AccountPlace) => this.collections.removals(place)
  onValue = (listener: Parameters<AccountPort['onValue']>[0]) => this.collections.onValue(listener)
  canWrite = (target: StorageTarget): Promise<boolean> => this.collections.canWrite(target)

  async values(place: AccountPlace): Promise<AccountValue[]> {
    const values = await this.collections.values(place)
    if (place.name !== BLOCKED || !this.#formerChatId) return values
    // Nobody gets through while the records are being moved.
    const known = new Set(values.map(({ key }) => key))
    const former = await this.collections.values({ ...place, chat: this.#formerChatId })
    return [...values, ...former.filter(({ key }) => !known.has(key))]
  }

  write = (
    place: AccountPlace,
    key: string,
    { t, s }: Partial<PersonalRecordBody>,
  ): Promise<void> => this.collections.store(place, key, t && s && { t, s }, {})

  /** Returns the chats that the identity has blocked, or has left on another device. */
  droppedChats = async ({ did: owner }: Pick<Identity, 'did'>): Promise<ReadonlySet<string>> => {
    const chat = this.#syncChatId
    if (!chat) return new Set()
    const removed = await this.removals({ chat, owner, name: CHATS_COLLECTION })
    return new Set([...chatsOf(removed.keys()), ...(await this.blockedChats({ did: owner }))])
  }

  /** Returns the chats that the identity has blocked. */
  blockedChats = async ({ did: owner }: Pick<Identity, 'did'>): Promise<ReadonlySet<string>> => {
    const chat = this.#syncChatId
    const blocked = chat ? await this.values({ chat, owner, name: BLOCKED }) : []
    return new Set(chatsOf(blocked.map(({ key }) => key)))
  }

  /** Whether no other device of the account seems to be online. */
  #isAlone(): boolean {
    const { syncCoordinator, wsAdapter } = this.chats
    const chatId = this.#syncChatId
    if (!chatId || !wsAdapter.isSubscribed(chatId)) return false
    return syncCoordinator?.hasHeardNobody(chatId, SILENCE_MS) === true
  }

  async #readUser(): Promise<void> {
    const user = await firstLocalUser(this.chats.db)
    const { syncChatId, caughtUpChatId, formerSyncChatId, settings } = user ?? {}
    const isCaughtUp = Boolean(syncChatId) && caughtUpChatId === syncChatId
    const hasChanged = syncChatId !== this.#syncChatId || isCaughtUp !== this.#isCaughtUp
    if (syncChatId !== this.#syncChatId) this.#addedAt = Date.now()
    this.#syncChatId = syncChatId
    this.#isCaughtUp = isCaughtUp
    this.#formerChatId = formerSyncChatId
    this.#switch.setAccountSync(settings?.crossDeviceSync !== false)
    if (hasChanged) this.#changed.emit()
    this.#moveSoon()
  }

  /** Sync may have been off when the page started, and the storage chat can be replaced. */
  #followSnapshots = (): void => {
    if (this.#syncChatId && this.syncEnabled()) this.vault.startWatching(this.#syncChatId)
  }

  #moveSoon = (): void =>
    void this.#moves.run('').catch(logError('[AccountStorage] Records not moved:'))

  async #moveRecords(): Promise<void> {
    const { db } = this.chats
    const [from, to] = [this.#formerChatId, this.#syncChatId]
    if (!from || !to) return
    for (const { did: owner } of await db.avatars.toArray()) {
      // The next unlocking or sync of the chat tries again.
      if (!(await this.canWrite({ chat: to, owner }))) return
      await moveRecords({ db, collections: this.collections }, { from, to, owner })
    }
    await db.localUsers.toCollection().modify((user) => {
      delete user.formerSyncChatId
    })
    await this.#readUser()
  }

  async #markCaughtUp(caughtUpChatId: string): Promise<void> {
    await this.chats.db.localUsers.toCollection().modify({ caughtUpChatId })
    await this.#readUser()
  }
}
