/*
 * Wires the chat engine to stand-alone ports and offers it to tests as one global object. The
 * first import comes before the engine's modules because imports run in order and those modules
 * need their ports filled. `start` has to be called first: it sets `current`, which the ports read
 * through closures and which the methods that act as the user assume is not null. The variables at
 * module level take the place of a UI, and tests steer or read them through the object.
 */
import '../support/key-ports'
import '@/app/engine-wiring'
import { createPinia } from 'pinia'
import { randomUuid } from '@/base/uuid'
import { setCurrentIdentity } from '@/account/current-user'
import { chatPorts } from '@/chat/ports'
import { sharedChatService as service } from '@/chat/shared-chat-service'
import { LocalClient } from '@/client/local/local-client'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import type { FolderSyncBridge } from '@/folder-sync/access/desktop-folder-access'
import type { FolderRunTotals } from '@/folder-sync/links/folder-link'
import { FolderLinkTable } from '@/folder-sync/links/folder-link-table'
import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import type { AvatarRow } from '@/keys/rows'
import { ownCardReader } from '@/knocks/own-card'
import type { PeerCard } from '@/protocol/contact/cards'
import { getConnectionManager } from '@/relay/connection-manager'
import type { TransportEnvelope } from '@/protocol/types'
import { db } from '@/storage/database'
import type { FolderDirection } from '@/storage/schema'
import type { ChunkResponse } from '@/sync/wire/frames'
import { chatStorePorts } from '@/stores/chat/ports'
import { writeByCard } from '@/stores/knocks/direct-chat-invite'
import { useVaultStore } from '@/stores/vault'
import { countResponseEvents } from '@/sync/exchange/responses'
import type { AccountSize } from '../../bench/support/grow-account'
import { contractDeps } from '../support/chat/contract'
import { chatsOf, folderPasses } from '../support/folders/folder-passes'
import { NO_SCREENS } from '../support/fakes/chat-ports'
import { makeIdentity } from '../support/identity'
import { type Invitation, invite, join, membersOf, readMessages } from '../support/chat/joining'
import { addVaultPool, mailboxPorts } from '../support/chat/mailbox'
import { sealMessages, writeUnsentMessages } from '../support/chat/unsent-messages'

// Test page that exposes the engine as `globalThis.engine`, without a UI. Tests call it through
// Playwright.

declare global {
  // The type follows the object itself, so callbacks in the tests are checked against exactly what
  // the page offers.
  var engine: typeof offered
}

let current: AvatarRow | null = null
/**
 * The port hands out this same object, so a test changes a setting by writing to a property of it.
 */
const settings: Record<string, unknown> = {}
let chatsOnScreen: string[] = []
const notices: object[] = []

// `onChanged` accepts a listener but never calls it. Code that needs the identity therefore has to
// ask `current` again after `start`.
chatPorts.fill({
  account: null,
  identity: { current: () => current, onChanged: () => () => {}, settings: () => settings },
  screens: { ...NO_SCREENS, chatsOnScreen: () => chatsOnScreen },
  showNotice: (notice) => void notices.push(notice),
})

const client = new LocalClient(contractDeps(service, () => current))
// `loadEngine` resolves to a module that this page has already imported at the top, so it does not
// start a second engine.
chatStorePorts.fill({ contract: client, loadEngine: () => import('@/app/engine-wiring') })

const offered = {
  service,
  client,
  db,
  settings,
  notices,
  vault: useVaultStore(createPinia()),
  mediaCache: getMediaBlobCache,

  /** Starts the engine as the named user, creating the identity on first use. */
  async start(name: string): Promise<{ id: string; did: string }> {
    // The lookup by name lets a reopened page continue with the identity stored in its database,
    // including its chats and keys.
    const known = await db.avatars.where({ name }).first()
    current = known ?? (await makeIdentity(db, name))
    await avatarKeyCache.loadFromDB(db, [current.id])
    await service.ensureReady(current.id)
    // The stored chats are subscribed before the connection manager is initialized. Without stored
    // chats the loop does nothing.
    for (const { id } of await db.getRelayChats()) service.wsAdapter.subscribe(id)
    await getConnectionManager().initialize()
    return current
  },

  // Replaces the whole list. A call without arguments means that no chat is on screen.
  show(...chatIds: string[]): void {
    chatsOnScreen = chatIds
  },

  async create(
    creation: Omit<Parameters<typeof service.createChatWithGenesis>[0], 'creatorAvatarId'>,
  ): Promise<string> {
    const creatorAvatarId = current!.id
    // The order of the properties matters: `creation` may override the pool, but the creator is
    // set last and is the current user in any case.
    const { chatId } = await service.createChatWithGenesis({
      poolSlug: 'dev',
      ...creation,
      creatorAvatarId,
    })
    return chatId
  },

  seal: async (chatId: string, count: number) =>
    (await sealMessages(service, chatId, count)).map(({ transport }) => transport),
  write: (chatId: string, count: number) => writeUnsentMessages(service, chatId, count),
  /** Gives the account the chats and messages of several years. */
  grow: async (size: AccountSize) =>
    (await import('../../bench/support/grow-account')).growAccount(service, current!, size),
  /** Decrypts a sync response and returns its event count and size. */
  async measure(sealed: string): Promise<{ events: number; size: number }> {
    const transport = JSON.parse(sealed) as TransportEnvelope
    const { metadata } = await service.keys.envelopes.decryptEnvelope(transport, transport.c)
    // The size is the length of the decrypted JSON in UTF-16 units, not in bytes: {"a":"Чай"}
    // counts 11, though it takes 14 bytes in UTF-8.
    return {
      events: countResponseEvents(metadata as ChunkResponse),
      size: JSON.stringify(metadata).length,
    }
  },

  /** Opens the user's mailbox, and returns the contact card by which others can write to them. */
  async openMailbox(): Promise<PeerCard> {
    // The mailbox ports and the vault pool are set up before the inbox starts, and the card is
    // read last. The pool reuses the server address of the `dev` pool, which must therefore exist.
    chatPorts.fill(mailboxPorts(service))
    const { serverUrl } = service.wsAdapter.getPoolRouter().getPoolBySlug('dev')!
    await addVaultPool(service, current!, serverUrl)
    await service.startKnockInbox(current!.id)
    return (await ownCardReader(service)(current))!
  },

  async writeByCard(card: PeerCard): Promise<string> {
    // `start` sets only this module's variable, so the application's own current user is set here
    // first. The call below reaches the imported function of the same name, not this method.
    setCurrentIdentity(current)
    const order = { card, poolSlug: 'dev', creatorAvatarId: current!.id }
    return (await writeByCard(order)).chatId
  },

  /** Runs one pass between a chat and a folder that the desktop shell's bridge reaches. */
  async syncFolder(
    chatId: string,
    bridge: FolderSyncBridge,
    direction: FolderDirection,
  ): Promise<FolderRunTotals> {
    // Each call creates a new link under a random id, so a second pass over the same folder does
    // not continue the first link.
    const id = randomUuid()
    const link = { id, chatId, direction, folderUri: '/shared', folderLabel: id }
    // The pass receives only the id, so the link must be stored before it runs.
    await new FolderLinkTable(db).add(link)
    const chats = chatsOf(service, () => current)
    return folderPasses(service, chats, bridge)(id)
  },

  invite: (chatId: string, guestDid: string) => invite(service, current!, chatId, guestDid),
  join: (invitation: Invitation) => join(service, current!, invitation),
  members: (chatId: string) => membersOf(service, chatId),
  messages: (chatId: string) => readMessages(service, chatId),
}

// Assigned last, so a test that finds the global also finds the ports filled.
globalThis.engine = offered
