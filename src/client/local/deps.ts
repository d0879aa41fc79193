import type { AutoDownloadContext } from '@/files/auto/auto-download-decision'
import type { KeyRotationState } from '@/chat/rotation/key-rotation-states'
import type { MembershipPeriod } from '@/chat/rosters/periods'
import type { RosterMember } from '@/chat/rosters/roster'
import type { ReceiveLanes } from '@/chat/receive/relay-listeners'
import type { PeerCard } from '@/protocol/contact/cards'
import type { ConnectionStatus } from '@/relay/router-state'
import type { WireSearchResult } from '@/search/contract'
import type { ChatDatabase } from '@/storage/database'
import type { JournalSlice } from '@/storage/journal/ring'
import type { PoolConfig } from '@/storage/schema'
import type {
  CallValue,
  CollectionDescription,
  CommandAnswer,
  CommandParams,
  FileHolder,
  ImportedAccount,
  KnockEntry,
  ProfileSelf,
  RecordPointer,
  SendingEntry,
  SpaceValue,
  StopWatch,
} from '../contract/types'

/** Where the in-page client's views and some of its commands get their data. */
export interface LocalSources {
  chats?: ChatsSource
  timeline?: WindowSource
  space?: SpaceSource
  search?: { search(params: CommandParams['search.messages']): Promise<WireSearchResult> }
  knocks?: KnocksSource
  /** `request` returns the id of the account's storage chat. */
  buddy?: { request(): Promise<string> }
  periods?: PeriodsSource
  sending?: ChangeSource & { rows(chat: string): SendingEntry[] }
  membership?: RosterSource
  presence?: PresenceSource
  calls?: ChangeSource & { view(chat: string): CallValue }
  reactions?: WindowSource
  receipts?: WindowSource
  account?: { import(file: string, password: string): Promise<CommandAnswer<ImportedAccount>> }
  files?: FilesSource
  profile?: ProfileSource
  collections?: CollectionsSource
  blocked?: BlockedSource
  diagnostics?: DiagnosticsSource
  connection?: ChangeSource & { relays(): RelayConnectionInfo[] }
  pools?: ChangeSource & { pools(): Promise<PoolConfig[]> }
  route?: RouteSource
  journal?: JournalSource
}

export interface DatabaseSource {
  readonly db: ChatDatabase
}

/** The source of a view that follows a window of a chat's timeline. */
export interface WindowSource extends DatabaseSource {
  isWritingMuch?(chat: string): boolean
  /** Calls the listener after a live event, or the last of a burst, which must be shown at once. */
  onLiveEvent?(chat: string, listener: () => void): StopWatch
  /** Returns who was in the chat when, also before the window. */
  stays?: (chat: string) => Promise<readonly MembershipPeriod[]>
}

export interface ChangeSource {
  onChanged(listener: () => void): StopWatch
}

export interface ChatsSource extends DatabaseSource {
  /** Id of the local user whose contacts provide the nicknames. */
  localUserId(): string | undefined
  myDid(): string | undefined
  onIdentityChanged?(listener: () => void): StopWatch
  /** Calls the listener when a pool is added, changed, removed or becomes ready. */
  onPoolsChanged?(listener: () => void): StopWatch
  /** Returns the slugs of all pools; `home` is the first pool that is not a mailbox. */
  pools?(): { slugs: string[]; home?: string }
  /** Whether the user can rejoin a chat that they left. */
  returnable?(chat: string): Promise<boolean>
}

export interface SpaceSource {
  usage(): Promise<SpaceValue>
  /** Returns the number of bytes freed. */
  clear(scope: CommandParams['space.clear']): Promise<number>
  reclaim(
    bytes: number,
    includeOnlyHere: boolean,
  ): Promise<{ freedBytes: number; shortBytes: number }>
}

export interface KnocksSource extends ChangeSource {
  peek(): KnockEntry[]
  refresh(): Promise<void> | void
  /** Returns the chat id, as does `send`. */
  accept(id: string): Promise<string>
  decline(id: string): Promise<void>
  send(params: CommandParams['knock.send']): Promise<string>
}

export interface PeriodsSource {
  onChanged(listener: () => void, chat: string): StopWatch
  periods(chat: string): readonly MembershipPeriod[] | undefined
  loaded(chat: string): boolean
  refresh(chat: string): void
}

/** Provides chat members. The returned arrays keep their identity until the roster changes. */
export interface RosterSource extends ChangeSource {
  /** Returns the DID of the own identity that speaks in the chat. */
  myDid(chat: string): string | undefined
  active(chat: string): readonly RosterMember[]
  former(chat: string): readonly RosterMember[]
  loaded(chat: string): boolean
  /** Starts loading the chat's roster if it is not loaded yet. */
  ensure(chat: string): void
  keyRotation(chat: string): KeyRotationState | undefined
}

export interface PresenceSource extends ChangeSource {
  /** Returns the DIDs of the chat's members, without those who were invited and have not joined yet. */
  joinedIn(chat: string): readonly string[]
  /** Whether the relay that serves the chat reports the person as online. */
  connected(did: string, chat: string): boolean
  /** When the person was last seen, in milliseconds. */
  lastSeen(did: string): number | undefined
  /** Returns the DID of the own identity that speaks in the chat. */
  self(chat: string): string | undefined
}

export interface FilesSource extends DatabaseSource {
  holdersOf?(chat: string, file: string): FileHolder[] | undefined
  /** Returns the reason why a running download is making no progress. */
  stalledOf?(chat: string, file: string): string | undefined
  /** Returns the settings and the connection that decide about automatic downloads. */
  autoSkipContext?(): AutoDownloadContext
}

/**
 * Reads and edits the user's own profile. Setters resolve as soon as the change is stored, because
 * announcing it to a hundred chats would exceed the command timeout.
 */
export interface ProfileSource extends ChangeSource {
  self(): ProfileSelf | null
  create(name: string, lang?: string): Promise<ProfileSelf>
  /** An empty string removes the picture. */
  setImage(image: string): Promise<ProfileSelf>
  setLang(lang: string): Promise<ProfileSelf>
  setName(name: string): Promise<ProfileSelf>
  syncEnabled(): boolean
  setSyncEnabled(on: boolean): Promise<void>
  /** Returns the id of the account's storage chat, or an empty string if there is none. */
  storageChat(): Promise<string>
  card?(): Promise<PeerCard | null>
}

/** Identifies the collection that changed. An omitted field matches any value. */
export interface CollectionChange {
  chatId?: string
  owner?: string
  name?: string
}

export interface CollectionsSource extends DatabaseSource {
  readonly service: CollectionReader
  onChanged(listener: (change?: CollectionChange) => void): StopWatch
  /** If omitted, the source is always considered ready. */
  ready?(): boolean
}

export interface CollectionReader {
  collection(chat: string, owner: string, name: string): Promise<CollectionInfo>
  collectionsIn(chat: string): Promise<[owner: string, name: string][]>
  allCollections(): Promise<[chat: string, owner: string, name: string][]>
  mayWrite(chat: string, owner: string, name: string): Promise<boolean>
  values(chat: string, owner: string, name: string): Promise<StoredCollectionValue[]>
}

export interface CollectionInfo {
  exists: boolean
  title?: string
  description?: CollectionDescription
}

export interface StoredCollectionValue {
  key: string
  pointer?: RecordPointer | undefined
  state: unknown
  /** In microseconds. */
  ts: number
  /** The author's DID. */
  author: string
}

export interface BlockedSource {
  values(): Promise<Pick<StoredCollectionValue, 'key' | 'state'>[]>
  onChanged: CollectionsSource['onChanged']
  ready?(): boolean
}

export interface DiagnosticsSource {
  /** Number of received frames waiting to be processed. */
  queued(): number
  /** Number of history syncs that have been deferred. */
  deferred(): number
  lanes(): Pick<ReceiveLanes, 'blob' | 'lanes'>
}

export interface RelayConnectionInfo {
  url: string
  status: ConnectionStatus
  poolIds: readonly string[]
  refusedPoolIds: readonly string[]
  /** Whether the relay has stopped answering, although the socket is open. */
  isSilent?: boolean
  lastError?: string | undefined
}

export interface RouteSource extends ChangeSource {
  /** Returns the URLs of the relays that serve the chat. */
  serving(chat: string): string[]
  pending(chat: string): string[]
  /** Whether the stored pools have been loaded. Until then, no chat has a pool. */
  knowsPools(): boolean
  poolOf(chat: string): string | undefined
  clocksDiffer(chat: string): boolean
}

export interface JournalSource {
  note(line: string): void
  slice(since: number): Promise<JournalSlice>
  /** Maximum size of the journal, in bytes. */
  readonly limit: number
}
