/*
 * Runs a chat client together with the account layer: account storage in a chat of its own,
 * personal state, contacts, folders, settings and a command contract. The constructor only wires
 * these parts around one shared set of records, and #start then sets them going in a fixed order.
 * A local change is published into the records, and a change from another device comes back
 * through the apply callbacks given to the shared things. A device comes from `named`, from
 * `device` on an existing one or from `restart`, and all three go through the private constructor
 * and then #start.
 */
import { onTestFinished } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { exportAccount } from '@/account/file/export-account'
import { importAccount } from '@/account/file/import-account'
import { type OpenedAccountFile, openAccountFile } from '@/account/file/open-account-file'
import { accountVaultPool } from '@/account/vault-pool'
import { AccountStorage } from '@/chat/devices/account-storage'
import type { CommandName, CommandParams } from '@/client/contract/types'
import { describeThisDevice } from '@/chat/devices/this-device'
import { engineThings } from '@/chat/devices/engine-things'
import { accountCommands, blockedSource } from '@/client/local/backends/account'
import { LocalClient } from '@/client/local/local-client'
import { AccountRecords, type SharedThing } from '@/collections/personal/account-records'
import { sharedContacts } from '@/collections/personal/shared-contacts'
import { publishFolderChange, sharedFolders } from '@/collections/personal/shared-folders'
import { SharedSettings, publishSettingsChange } from '@/collections/personal/shared-settings'
import { PersonalState } from '@/collections/personal/personal-state'
import { ContactsService } from '@/contacts/contacts-service'
import { ensureLocalUser } from '@/storage/user/local-user'
import { HotKeyFollower } from '@/stores/chat/account/hot-key-follower'
import { setUpFolderStore } from '@/stores/folders'
import { byClock, type DeviceClock } from '../device-clock'
import { addressFor } from '../relay/relay-client'
import { ChatClient } from './chat-client'
import { contractDeps } from './contract'
import { addVaultPool, connectVaultPool, mailboxPorts } from './mailbox'

/** Builds what a device shares in place of its contacts and folders. */
type MakeThings = (records: AccountRecords) => SharedThing[]

/**
 * The device keeps these options, so `restart` builds its successor with the same things and the
 * same clock.
 */
interface DeviceOptions {
  /**
   * Replaces contacts and folders together. Settings and the engine's own things are shared in
   * either case.
   */
  things?: MakeThings
  /** The device's own clock, if it has one. */
  clock?: DeviceClock
}

/** A client with the real account storage and personal state, wired as in the app. */
export class AccountDevice {
  /**
   * Account storage, personal state, folders, settings and contacts all get this one instance.
   * With a second one, a change published by one part would not reach the others.
   */
  readonly records = new AccountRecords()
  readonly account: AccountStorage
  readonly contract: LocalClient
  readonly personal: PersonalState
  readonly contacts: ContactsService
  readonly folders: ReturnType<typeof setUpFolderStore>
  readonly #hotKeys: HotKeyFollower

  /**
   * Starts nothing itself, so each caller must follow it with #start. The order of the assignments
   * matters, because later parts are built from earlier ones.
   */
  private constructor(
    readonly client: ChatClient,
    private readonly options: DeviceOptions,
  ) {
    const { service, avatar, db } = client
    this.contacts = new ContactsService(db)
    this.folders = setUpFolderStore(db, (...change) => publishFolderChange(...change, this.records))
    // Personal state is built last, so account storage gets a function that looks it up when
    // called. Called during construction, it would return undefined.
    this.account = new AccountStorage(
      service,
      this.records,
      () => this.personal,
      () => () => {},
    )
    // The ports are filled in after the service exists, because both the account storage and the
    // mailbox ports are built from that service.
    Object.assign(service.ports, { account: this.account, ...mailboxPorts(service) })
    const deps = contractDeps(service, () => avatar)
    // The account's entries come after the basic ones, so where both define a command of the same
    // name, the account's version is used.
    this.contract = new LocalClient({
      ...deps,
      blocked: blockedSource(service, this.account),
      commands: { ...deps.commands, ...accountCommands(service, this.account) },
    })
    // Must exist before the personal state, which hands its `adopt` function to the engine's
    // things.
    this.#hotKeys = new HotKeyFollower(service)
    this.personal = new PersonalState(this.records, () => describeThisDevice(db), [
      ...engineThings(service, this.records, this.#hotKeys.adopt),
      new SharedSettings({
        db,
        records: this.records,
        // Merges with the stamps that arrived with the values. It does not go through
        // publishSettingsChange, so a received change is not published again from here.
        async applyRemoteSettings(values, stamps) {
          await db.mergeLocalUserSettings((await ensureLocalUser(db)).id, values, stamps)
        },
      }),
      ...(options.things?.(this.records) ?? this.#contactsAndFolders()),
    ])
  }

  /**
   * Reads the folder store and the contacts service as soon as it is called, so the constructor
   * must have assigned both by then.
   */
  #contactsAndFolders = (): SharedThing[] => [
    sharedFolders(this.folders.applyRemoteFolders),
    sharedContacts(this.records, {
      setWriter: this.contacts.setWriter,
      applyRemoteContacts: (contacts, source) =>
        this.contacts.applyRemote(this.client.avatar.id, contacts, source.removedDids, source),
    }),
  ]

  get clock(): DeviceClock | undefined {
    return this.options.clock
  }

  /** Creates a new account, and waits until it has made its storage chat. */
  static async named(name: string, relay: Relay, things?: MakeThings): Promise<AccountDevice> {
    const client = await ChatClient.named(name, relay)
    // Comes before #start, so that account storage starts with a vault pool already in place.
    await addVaultPool(client.service, client.avatar, addressFor(relay, name))
    const device = await new AccountDevice(client, { ...(things && { things }) }).#start()
    await device.storageChat()
    return device
  }

  /**
   * Creates another device with only the identity, the vault pool and the storage chat's keys. All
   * else must arrive over the relay. `prepare` runs before its personal state starts.
   */
  device = (
    name: string,
    relay: Relay,
    {
      prepare,
      ...options
    }: DeviceOptions & { prepare?: (client: ChatClient) => Promise<unknown> } = {},
  ): Promise<AccountDevice> =>
    byClock(options.clock, async () => {
      const { db } = this.client
      // Also creates the local user in the new database, which the `modify` below needs: it
      // changes existing rows and adds none.
      const client = await this.client.device(name, relay)
      const chatId = await this.storageChat()
      // The same pool with the same id, but at the relay address that belongs to the new device's
      // name.
      const pool = { ...(await accountVaultPool(db))!, serverUrl: addressFor(relay, name) }
      await client.db.pools.put(pool)
      await client.db.chatKeys.bulkPut(await db.chatKeys.where({ chatId }).toArray())
      // None of the chat's events are copied, so the row is marked as still lacking its genesis.
      await client.db.chats.put({ ...(await db.chats.get(chatId))!, assemblyMissing: 'genesis' })
      await client.db.localUsers.toCollection().modify({ syncChatId: chatId, vaultPoolId: pool.id })
      await prepare?.(client)
      const device = await new AccountDevice(client, options).#start()
      // The pool is connected only after the start, so the account layer is already running when
      // the pool begins to deliver.
      await connectVaultPool(client.service, pool)
      return device
    })

  /** Closes this device's page if it is open, and opens it again on its stored data. */
  restart = (): Promise<AccountDevice> =>
    byClock(this.clock, async () =>
      new AccountDevice(await this.client.restart(), this.options).#start(),
    )

  storageChat = (): Promise<string> => this.account.storageChat(this.client.avatar)

  /** Runs a command, and sends what it wrote without waiting for the batch window. */
  async command<Name extends CommandName>(name: Name, params: CommandParams[Name]) {
    const answer = await this.contract.command(name, params)
    await this.client.service.collections.flush()
    return answer
  }

  async values(name: string) {
    return this.account.values({ chat: await this.storageChat(), owner: this.client.did, name })
  }

  async settings() {
    return (await ensureLocalUser(this.client.db)).settings
  }

  /**
   * Stores the patch locally and then publishes it to the records. Other devices can learn of it
   * only through the second step.
   */
  async changeSettings(patch: Record<string, unknown>): Promise<void> {
    const { db } = this.client
    await db.updateLocalUserSettings((await ensureLocalUser(db)).id, patch)
    publishSettingsChange(patch, this.records)
  }

  /** Returns the account file of this device, as from when it used the given storage chat. */
  async exportFile(storageChat?: string): Promise<OpenedAccountFile> {
    const { db, service } = this.client
    const { coldKeys: cold, hotKeys: hot } = service.keys
    // A link is only the chat's id here, since nobody follows it.
    const inviteOwnDevice = async (chatId: string) => storageChat ?? chatId
    const deps = { db, cold, hot, inviteOwnDevice }
    // The file is opened again with the password it was written with, so the caller gets the
    // contents that importFile accepts.
    const { file } = await exportAccount(deps, { password: 'file' })
    return openAccountFile(file, 'file')
  }

  /** Merges an account file into this device. */
  async importFile(file: OpenedAccountFile): Promise<void> {
    const { db, service } = this.client
    const { id } = await ensureLocalUser(db)
    const restoreRecords = service.collections.intake.restore
    const blockedChats = () => this.account.blockedChats(this.client.avatar)
    // `String` returns the invite unchanged as the chat id, which fits exportFile, where an invite
    // is the bare id.
    const deps = { db, chatOfInvite: String, restoreRecords, blockedChats, ...service.keys }
    await importAccount(deps, file, id)
  }

  async #start(): Promise<this> {
    const { service, avatar, db, fuse } = this.client
    await ensureLocalUser(db)
    // Collects a function to undo each started part, in the order in which the parts were started.
    const stops = [await this.account.start(), this.#hotKeys.start(), () => this.personal.unbind()]
    stops.push(this.records.connect(this.account.collections, this.account.watchAccount))
    // Both a blown fuse and the end of the test call this. splice(0) empties the list as it reads
    // it, so each function runs only once: after a restart has blown the fuse, the end of the test
    // finds nothing left to stop.
    const stop = () => stops.splice(0).forEach((each) => each())
    void fuse.blown.then(stop)
    onTestFinished(stop)
    // Bound after the records are connected and before the services start, so the personal state
    // is in place when they begin their work.
    this.personal.bind()
    await service.initializeServices(avatar.id)
    return this
  }
}
