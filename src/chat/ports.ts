import { definePorts, REQUIRED } from '@/base/ports'
import type { AccountPlace } from '@/collections/personal/account-records'
import type { PersonalRecordBody } from '@/collections/personal/record-store'
import type { ChatKeyPeer } from '@/keys/epochs/chat-key-ask'
import type { KnockMessage } from '@/protocol/contact/knocks'
import type { MessageView, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { PoolConfig } from '@/storage/schema'
import type { Arrival } from './receive/outcomes'

/** One of the user's identities, reduced to what the chat service needs. */
export interface OwnIdentity {
  id: string
  did: string
  name: string
}

export interface IdentityPort {
  /** Returns the identity selected in the UI, or null if there is none. */
  current(): OwnIdentity | null
  /** Calls the listener when another identity has been selected. Returns an unsubscribe function. */
  onChanged(listener: () => void): () => void
  /** Returns the user's current settings, or null if they are not loaded. */
  settings(): Record<string, unknown> | null
}

/** How a call event reached this device. */
export interface CallEventArrival {
  arrival: Arrival
  /** The time that the sender gave the event, in milliseconds. */
  sentAt?: number | undefined
  /** How long it took to arrive, in milliseconds. A relay can repeat an event long afterwards. */
  delayMs?: number | undefined
}

export interface CallsPort {
  /**
   * Handles a call event. Its sender has been verified; its other fields have not. From history sync
   * come only offers, exits and ends.
   */
  handleEvent(chatId: string, event: ProtocolEvent, arrival: CallEventArrival): void
  /** Asks the members whether a call is running. */
  queryCall(chatId: string): void
}

/** A hot key to which a knock can be sealed. */
export interface KnockKey {
  hotPublicKey: string
  decrypt(sealed: string): Promise<string>
}

/** The keys and checks that decide whether a knock on our mailbox is accepted. */
export interface MailboxRules extends KnockKey {
  mailboxPublicKey: string
  /**
   * Returns the keys of the user's other identities, which share the mailbox, and all earlier keys: a
   * "write me" link names the key of the day on which it was made.
   */
  otherKeys(): Promise<readonly KnockKey[]>
  strangersMayKnock(): boolean
  isPersonBlocked(did: string): Promise<boolean>
  refuseBlocked(did: string, mailboxPublicKey: string, hotPublicKey: string): Promise<void>
  /** Whether the DID has a seat in any of our chats. */
  isKnown(did: string): Promise<boolean>
  /** Handles a knock meant for the engine, such as a key request. Returns false if it is for the user. */
  onProtocolKnock(kind: string, senderDid: string, message: object): Promise<boolean>
}

export interface AcceptedKnock {
  id: string
  senderDid: string
  kind: string
}

/** The user's mailbox, where knocks arrive. */
export interface MailboxPort {
  /** Returns the mailbox's pool, creating it on the first call. */
  ensureMailboxPool(): Promise<PoolConfig | null>
  /** Returns the identity's public mailbox key, or undefined if it has no mailbox yet. */
  mailboxKey(identity: OwnIdentity): Promise<string | undefined>
}

/** Sends and receives knocks: encrypted messages addressed to one person's mailbox. */
export interface KnocksPort {
  /** Processes an incoming knock. Returns it if it was accepted and stored. */
  take(transport: TransportEnvelope): Promise<AcceptedKnock | null | void>
  /** Starts accepting knocks under these rules, or stops if they are null. */
  configure(rules: MailboxRules | null): void
  /** Sends a message that only the peer can decrypt. Returns false if it cannot be encrypted. */
  seal(from: OwnIdentity, peer: ChatKeyPeer, message: KnockMessage): Promise<boolean>
}

/** Bots that keep the history of the account's chats. */
export interface KeepersPort {
  inviteIntoNewChat(chatId: string): Promise<void>
  /** Called for each join that history sync delivers. */
  onBotJoined(chatId: string, did: string, name?: string): Promise<void>
  /** Called for each message that gives a keeper access to an account's storage. */
  onAccessGiven(message: MessageView): Promise<void>
}

/** An entry shared by the account's devices. A null or undefined `state` means it was removed. */
export interface AccountValue {
  key: string
  state: unknown
}

export type { AccountPlace }

/** The storage that the account's devices share. */
export interface AccountPort {
  syncEnabled(): boolean
  setSyncEnabled(on: boolean): Promise<void>
  onSyncSwitch(listener: () => void): () => void
  /**
   * Whether this device has synced everything that the account's other devices wrote. Only then
   * does a missing record mean that the account does not have it.
   */
  isCaughtUp(): boolean
  /** Whether the account was just added here, and its settings may still arrive. */
  awaitsSettings(): boolean
  /** Calls the listener when the storage chat appears, and when this device has caught up. */
  onChanged(listener: () => void): () => void
  /** Returns the id of the identity's storage chat, or null if it has none yet. */
  storageChat(identity: Pick<OwnIdentity, 'id' | 'did'>): Promise<string | null>
  value(place: AccountPlace, key: string): Promise<AccountValue | undefined>
  values(place: AccountPlace): Promise<AccountValue[]>
  /** Maps each key whose newest record is a removal to that record's time (µs). */
  removals(place: AccountPlace): Promise<Map<string, number>>
  /** An empty body removes the value. */
  write(place: AccountPlace, key: string, body: Partial<PersonalRecordBody>): Promise<void>
  onValue(listener: (place: AccountPlace, value: AccountValue) => void): () => void
  /** Schedules a new snapshot for the account's other devices. */
  scheduleVaultUpdate(): void
  /** Publishes how this device can be reached, for the account's other devices. */
  publishDevice(): Promise<void>
  /** Called when a file arrives with a name reserved for the account (its vault or a theme). */
  takeServiceFile(chatId: string, fileId: string, name: string): Promise<void>
  startStorage(): Promise<void>
}

/** A notice about a new message, shown while another chat is open. */
export interface InAppNotice {
  chatId: string
  chatName: string
  senderName: string
  preview: string
  key: string
}

/** The app's other tabs in the same browser. */
export interface OtherTabsPort {
  /** Whether any has been open besides this one. */
  exist(): boolean
  /**
   * Returns whether another tab tells the user. One that the user looks at shows a card for the notice
   * if `hasCard` is set and the chat is not on its screen.
   */
  offerNotice(notice: InAppNotice, hasCard: boolean): Promise<boolean>
}

export type ChatOpeningStep = 'initializing' | 'connecting' | 'syncing' | 'done'

export interface ScreensPort {
  /** Returns the ids of the chats that are visible right now. */
  chatsOnScreen(): readonly string[]
  /** Translates a key into the current language. */
  text(key: string, values?: Record<string, unknown>): string
  noteChatOpeningStep(chatId: string, step: ChatOpeningStep): void
}

/** The calls that the chat service makes to features outside it. */
export interface ChatPorts {
  identity: IdentityPort
  screens: ScreensPort

  /** While this is null, its signals are ignored. */
  calls: CallsPort | null

  /** If null, no mailbox is opened and our join events carry no mailbox key. */
  mailbox: MailboxPort | null
  /** If null, no knock can be sent, and an incoming one is dropped with a warning. */
  knocks: KnocksPort | null
  keepers: KeepersPort | null
  /** If null, nothing is shared with the account's other devices and nobody is blocked. */
  account: AccountPort | null

  showNotice: ((notice: InAppNotice) => void) | null
  /** Called with the notification keys of messages that were deleted. */
  forgetNotices: ((keys: readonly string[]) => void) | null
  /** Null if the app runs in one page only. */
  otherTabs: OtherTabsPort | null
  /** Returns the nickname that the avatar has given to a contact. */
  nickname: ((avatarId: string, did: string) => string | undefined) | null
  /**
   * Called when the chats' pool connects, so that our join events can be refreshed (missing DID
   * proof, changed language).
   */
  refreshOwnJoins: ((chatIds: readonly string[]) => void) | null
  /** Returns true if a local node does the account's work in place of the page. */
  node: (() => boolean) | null
  /** Loads code, and waits for that until an outage is over. If null, loading fails during one. */
  loadCode: (<Module>(load: () => Promise<Module>) => Promise<Module>) | null
}

export const chatPorts = definePorts<ChatPorts>('chat', {
  identity: REQUIRED,
  screens: REQUIRED,
  calls: null,
  mailbox: null,
  knocks: null,
  keepers: null,
  account: null,
  showNotice: null,
  forgetNotices: null,
  otherTabs: null,
  nickname: null,
  refreshOwnJoins: null,
  node: null,
  loadCode: null,
})
