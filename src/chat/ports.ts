import type { ChatKeyPeer } from '@/keys/epochs/chat-key-ask'
import type { EventContent } from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { PoolConfig, RawEventRow } from '@/storage/schema'
import type { PartitionLists, StateDigests } from '@/sync/frames'

// What the chat service asks of rooms that stand beside or above it.

/** An own identity, as far as the chat service speaks for it. */
export interface OwnIdentity {
  id: string
  did: string
  name: string
}

export interface IdentityPort {
  /** The identity on screen. */
  current(): OwnIdentity | null
  /** The local user's settings as they are now, or null when they cannot be read. */
  settings(): Record<string, unknown> | null
}

/** The session that history is fetched in. */
export interface SyncSession {
  tag: string | undefined
  hasOpenRequest: boolean
  busyReceiving: boolean
}

/** History from other members. */
export interface SyncPort {
  /** Nothing while no history is fetched; then no answer frame is dropped. */
  sessionOf(chatId: string): SyncSession | null
  initiateSync(chatId: string): Promise<void>
  /** Opens the chat's sync anew. */
  requestSync(chatId: string): Promise<void>
  notifyMembershipChanged(chatId: string): void
  /** Hears every event that was newly logged. */
  onRawEvent(row: RawEventRow): void
  handleSyncEnvelope(chatId: string, event: ProtocolEvent): Promise<void>
  /** For a chat whose data is erased. */
  cleanupChat(chatId: string): void
}

/** Files of chats, and the frames that carry their bytes. */
export interface FilesPort {
  /** Also decides whether the file is fetched at once. `at` is milliseconds. */
  handleFileAdded(
    event: ProtocolEvent,
    content: EventContent | null,
    chatId: string,
    eventId: string,
    at: number,
  ): Promise<void>
  handleFileInfo(event: ProtocolEvent, chatId: string): Promise<void>
  handleFileDeleted(event: ProtocolEvent, chatId: string): Promise<void>
  handleBlobRequest(event: ProtocolEvent, chatId: string): Promise<void>
  handleBlobResponse(event: ProtocolEvent, chatId: string): Promise<void>
  handleBlobNotHeld(event: ProtocolEvent, chatId: string): Promise<void>
  handleBlobAck(event: ProtocolEvent, chatId: string): Promise<void>
  handleBlobComplete(event: ProtocolEvent, chatId: string): Promise<void>
  handleBlobSendClaim(event: ProtocolEvent, chatId: string): Promise<void>
  /** Announces a file of one chat in another one. Answers its new id. */
  reannounceFile(fileId: string, fromChatId: string, toChatId: string): Promise<string>
  /** Deletes an own file for everybody. */
  sendFileDeleted(fileId: string, chatId: string): Promise<void>
  resumeDownloads(chatId: string): Promise<void>
  /** Somebody who may hold missing chunks came online. */
  holderMayHaveAppeared(did: string): void
  forgetChat(chatId: string): Promise<void> | void
}

export interface StickersPort {
  handleStickerPackManifest(event: ProtocolEvent, chatId: string): Promise<void>
  retryPendingManifests(): Promise<void>
}

export interface CollectionsPort {
  receiveValue(chatId: string, transport: TransportEnvelope, event: ProtocolEvent): Promise<void>
  receiveDeclaration(chatId: string, eventId: string, event: ProtocolEvent): Promise<void>
  /** Digests by partition: members compare them with their own. */
  announce(chatId: string): Promise<StateDigests>
  partitionIds(chatId: string, partitions: readonly string[]): Promise<PartitionLists>
  envelopesByIds(chatId: string, ids: readonly string[]): Promise<TransportEnvelope[]>
}

/** Hears call events whose sender was checked. What else they say is as received. */
export interface CallsPort {
  /** A call that begins. `startedAt` is milliseconds. */
  handleOffer(chatId: string, event: ProtocolEvent, startedAt: number | undefined): void
  handleExit(chatId: string, event: ProtocolEvent): void
  handleEnd(chatId: string, event: ProtocolEvent): void
  handleJoin(chatId: string, event: ProtocolEvent): void
  handleQuery(chatId: string, event: ProtocolEvent): void
  handleLeave(chatId: string, event: ProtocolEvent): void
  handleDecline(chatId: string, event: ProtocolEvent): void
  handleSignal(chatId: string, event: ProtocolEvent): Promise<void>
  /** Asks the members whether a call is running. */
  queryCall(chatId: string): Promise<void> | void
}

/** What decides about the knocks that reach the own mailbox. */
export interface MailboxRules {
  mailboxPublicKey: string
  hotPublicKey: string
  decrypt(sealed: string): Promise<string>
  strangersMayKnock(): boolean
  isPersonBlocked(did: string): Promise<boolean>
  refuseBlocked(did: string, mailboxPublicKey: string, hotPublicKey: string): Promise<void>
  /** Whether the person sits in one of the chats. */
  isKnown(did: string): Promise<boolean>
  /** Takes a message between engines. False when it is for people. */
  onProtocolKnock(kind: string, senderDid: string, message: object): Promise<boolean>
}

export interface AcceptedKnock {
  id: string
  senderDid: string
  kind: string
}

/** Sealed messages to one person, by their mailbox. */
export interface KnocksPort {
  /** Answers a knock that was accepted and stored. */
  take(transport: TransportEnvelope): Promise<AcceptedKnock | null | void>
  answer(knockId: string, status: 'accepted'): Promise<void>
  /** The pool that carries the own mailbox. Null while nobody takes knocks. */
  ensureMailboxPool(): Promise<PoolConfig | null>
  /** Opens the mailbox or closes it. Answers its chat id, or an empty text. */
  configure(rules: MailboxRules | null): string
  /** Sends a message that only the peer can open. False when it cannot be sealed. */
  seal(from: OwnIdentity, peer: ChatKeyPeer, message: object): Promise<boolean>
  /** The identity's own mailbox key, or an empty text. */
  mailboxKey(identity: OwnIdentity): Promise<string>
}

/** Bots that keep the history of the account's chats. */
export interface KeepersPort {
  inviteIntoNewChat(chatId: string): Promise<void>
  /** Whether the knock was a keeper's introduction. */
  takeIntroduction(knock: AcceptedKnock): Promise<boolean>
}

/** A value that the account keeps for all its devices. No state: it was removed. */
export interface AccountValue {
  key: string
  state: unknown
}

export interface AccountPlace {
  /** The storage chat. */
  chat: string
  /** DID. */
  owner: string
  /** The collection. */
  name: string
}

/** The account's own storage, which its devices share. */
export interface AccountPort {
  syncEnabled(): boolean
  onSyncSwitch(listener: () => void): () => void
  /** The storage chat of an identity. */
  storageChat(identity: Pick<OwnIdentity, 'id' | 'did'>): Promise<string | null>
  value(place: AccountPlace, key: string): Promise<AccountValue | null>
  values(place: AccountPlace): Promise<AccountValue[]>
  /** An empty body removes the value. */
  write(place: AccountPlace, key: string, body: object): Promise<void>
  onValue(listener: (place: AccountPlace, value: AccountValue) => void): () => void
  saveVaultSoon(avatarId: string): void
  /** Tells the other devices how this one is reached. */
  publishDevice(): Promise<void>
  /** A file arrived whose name is one of the account's own. */
  takeServiceFile(chatId: string, fileId: string, name: string): Promise<void>
  startStorage(): Promise<void>
}

/** A message that the person is told of while another chat is open. */
export interface InAppNotice {
  chatId: string
  chatName: string
  senderName: string
  preview: string
  key: string
}

export type ChatOpeningStep = 'initializing' | 'connecting' | 'syncing' | 'done'

export interface ScreensPort {
  /** Chats that are shown right now. */
  chatsOnScreen(): readonly string[]
  showNotice(notice: InAppNotice): void
  /** What the person calls somebody. */
  nickname(avatarId: string, did: string): string | undefined
  text(key: string, values?: Record<string, unknown>): string
  noteChatOpeningStep(chatId: string, step: ChatOpeningStep): void
  /** The relay of these chats is there: their own joins may need a proof or a newer language. */
  ownJoinsMayBeStale(chatIds: readonly string[]): void
}

export interface ChatPorts {
  identity: IdentityPort
  sync: SyncPort
  /** Without one of these four, what is logged waits unapplied, and signals are ignored. */
  files: FilesPort | null
  stickers: StickersPort | null
  collections: CollectionsPort | null
  calls: CallsPort | null
  knocks: KnocksPort
  keepers: KeepersPort
  account: AccountPort
  screens: ScreensPort
  /** Whether a local node does the account's work. */
  node(): boolean
}

const unfilled: ChatPorts = {
  identity: { current: () => null, settings: () => ({}) },
  sync: {
    sessionOf: () => null,
    initiateSync: async () => {},
    requestSync: async () => {},
    notifyMembershipChanged() {},
    onRawEvent() {},
    async handleSyncEnvelope() {
      console.warn('[ChatService] Received sync event but SyncCoordinator not initialized')
    },
    cleanupChat() {},
  },
  files: null,
  stickers: null,
  collections: null,
  calls: null,
  knocks: {
    take: async () => null,
    answer: async () => {},
    ensureMailboxPool: async () => null,
    configure: () => '',
    seal: async () => false,
    mailboxKey: async () => '',
  },
  keepers: { inviteIntoNewChat: async () => {}, takeIntroduction: async () => false },
  account: {
    syncEnabled: () => false,
    onSyncSwitch: () => () => {},
    storageChat: async () => null,
    value: async () => null,
    values: async () => [],
    write: async () => {},
    onValue: () => () => {},
    saveVaultSoon() {},
    publishDevice: async () => {},
    takeServiceFile: async () => {},
    startStorage: async () => {},
  },
  screens: {
    chatsOnScreen: () => [],
    showNotice() {},
    nickname: () => undefined,
    text: (key) => key,
    noteChatOpeningStep() {},
    ownJoinsMayBeStale() {},
  },
  node: () => false,
}

let ports = { ...unfilled }

/** The page's own. */
export const chatPorts = (): ChatPorts => ports

/** Fills the page's ports; those left out answer as before. */
export function setChatPorts(filled: Partial<ChatPorts>): void {
  ports = { ...ports, ...filled }
}

/** The ports of one service of several: what is left out does nothing. */
export const separatePorts = (filled: Partial<ChatPorts>): ChatPorts => ({ ...unfilled, ...filled })
