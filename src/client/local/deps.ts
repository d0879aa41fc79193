import type { KeyRotationState } from '@/chat/rotation/debt'
import type { MembershipPeriod } from '@/chat/rosters/periods'
import type { RosterMember } from '@/chat/rosters/roster'
import type { ReceiveLanes } from '@/chat/receive/listeners'
import type { PeerCard } from '@/protocol/contact/cards'
import type { ConnectionStatus } from '@/relay/state'
import type { SearchAnswer } from '@/search/contract'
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
  InviteDescription,
  KeyRotationReport,
  KnockEntry,
  ProfileSelf,
  RecordPointer,
  SendingEntry,
  SpaceValue,
  StopWatch,
} from '../contract/types'

/**
 * What the page's client works on. The commands and views of a group that is left out are refused.
 * Operations fail by throwing; the words reach the person.
 */
export interface LocalClientDeps {
  chats?: ChatsSource
  timeline?: DatabaseSource
  space?: SpaceSource
  search?: { search(params: CommandParams['search.messages']): Promise<SearchAnswer> }
  knocks?: KnocksSource
  /** Answers the account's storage chat. */
  buddy?: { request(): Promise<string> }
  periods?: PeriodsSource
  sending?: Changing & { rows(chat: string): SendingEntry[] }
  membership?: RosterSource
  presence?: PresenceSource
  calls?: Changing & { view(chat: string): CallValue }
  reactions?: DatabaseSource
  receipts?: DatabaseSource
  account?: { import(file: string, password: string): Promise<CommandAnswer<ImportedAccount>> }
  files?: FilesSource
  profile?: ProfileSource
  collections?: CollectionsSource
  blocked?: BlockedSource
  diagnostics?: DiagnosticsSource
  connection?: Changing & { relays(): RelayFacts[] }
  pools?: Changing & { pools(): Promise<PoolConfig[]> }
  route?: RouteSource
  journal?: JournalSource
  commands?: CommandBackends
  /** Replaces the deadline of every command that has one. */
  deadlineMs?: number
}

export interface DatabaseSource {
  readonly db: ChatDatabase
}

export interface Changing {
  onChanged(listener: () => void): StopWatch
}

export interface ChatsSource extends DatabaseSource {
  /** Whose address book names people. */
  localUserId(): string | undefined
  myDid(): string | undefined
  onIdentityChanged?(listener: () => void): StopWatch
  /** Pools that were added, changed, removed or became ready. */
  onPoolsChanged?(listener: () => void): StopWatch
  /** Slugs of all pools; `home` is the first that is no mailbox. */
  pools?(): { slugs: string[]; home?: string }
  /** Whether the person may come back into a chat that they left. */
  returnable?(chat: string): Promise<boolean>
}

export interface SpaceSource {
  usage(): Promise<SpaceValue>
  /** Answers the bytes freed. */
  clear(scope: CommandParams['space.clear']): Promise<number>
  reclaim(
    bytes: number,
    includeOnlyHere: boolean,
  ): Promise<{ freedBytes: number; shortBytes: number }>
}

export interface KnocksSource extends Changing {
  peek(): KnockEntry[]
  refresh(): Promise<void> | void
  /** Answers a chat id, as does `send`. */
  accept(id: string): Promise<string>
  decline(id: string): Promise<void>
  send(params: CommandParams['knock.send']): Promise<string>
}

export interface PeriodsSource extends Changing {
  periods(chat: string): readonly MembershipPeriod[] | undefined
  loaded(chat: string): boolean
  refresh(chat: string): void
}

/** Who belongs to a chat. The lists stay the same objects until the roster changes. */
export interface RosterSource extends Changing {
  myDid(): string | undefined
  active(chat: string): readonly RosterMember[]
  former(chat: string): readonly RosterMember[]
  loaded(chat: string): boolean
  /** Begins to load what is not there. */
  ensure(chat: string): void
  keyRotation(chat: string): KeyRotationState | undefined
}

export interface PresenceSource extends Changing {
  /** DIDs, as everywhere here. */
  seatedIn(chat: string): readonly string[]
  connected(did: string): boolean
  /** Milliseconds. */
  lastSeen(did: string): number | undefined
  self(): string | undefined
}

export interface FilesSource extends DatabaseSource {
  holdersOf?(chat: string, file: string): FileHolder[] | undefined
  /** Why a running download gets no further. */
  stalledOf?(chat: string, file: string): string | undefined
}

/**
 * The own identity. What it is told settles when it is stored: telling a hundred chats takes longer
 * than a command may.
 */
export interface ProfileSource extends Changing {
  self(): ProfileSelf | null
  create(name: string, lang?: string): Promise<ProfileSelf>
  /** An empty text takes the picture away. */
  setImage(image: string): Promise<ProfileSelf>
  setLang(lang: string): Promise<ProfileSelf>
  setName(name: string): Promise<ProfileSelf>
  syncEnabled(): boolean
  setSyncEnabled(on: boolean): Promise<void>
  /** An empty text when there is none. */
  storageChat(): Promise<string>
  card?(): Promise<PeerCard | null>
}

/** What a change notice of collections names; nothing when any may have changed. */
export interface CollectionChange {
  chatId?: string
  owner?: string
  name?: string
}

export interface CollectionsSource extends DatabaseSource {
  readonly service: CollectionReader
  onChanged(listener: (change?: CollectionChange) => void): StopWatch
  /** Not there: always ready. */
  ready?(): boolean
}

export interface CollectionReader {
  collection(chat: string, owner: string, name: string): Promise<CollectionFacts>
  collectionsIn(chat: string): Promise<[owner: string, name: string][]>
  mayWrite(chat: string, owner: string, name: string): Promise<boolean>
  values(chat: string, owner: string, name: string): Promise<StoredValue[]>
}

export interface CollectionFacts {
  exists: boolean
  title?: string
  description?: CollectionDescription
}

export interface StoredValue {
  key: string
  pointer?: RecordPointer | undefined
  state: unknown
  /** Microseconds. */
  ts: number
  /** DID. */
  author: string
}

export interface BlockedSource {
  values(): Promise<Pick<StoredValue, 'key' | 'state'>[]>
  onChanged: CollectionsSource['onChanged']
  ready?(): boolean
}

export interface DiagnosticsSource {
  /** Frames that wait to be judged. */
  queued(): number
  /** Histories that wait to be compared. */
  deferred(): number
  lanes(): Pick<ReceiveLanes, 'blob' | 'lanes'>
}

export interface RelayFacts {
  url: string
  status: ConnectionStatus
  poolIds: readonly string[]
  refusedPoolIds: readonly string[]
  lastError?: string | undefined
}

export interface RouteSource extends Changing {
  /** Addresses of relays. */
  serving(chat: string): string[]
  pending(chat: string): string[]
  poolOf(chat: string): string | undefined
}

export interface JournalSource {
  note(line: string): void
  slice(since: number): Promise<JournalSlice>
  /** Bytes that the journal may hold. */
  readonly limit: number
}

type Backend<Name extends keyof CommandParams, Result = void> = (
  params: CommandParams[Name],
) => Promise<Result>

/** Who does what the commands ask for. */
export interface CommandBackends {
  /** Answers the message id, as does `forwardMessage`. */
  send: Backend<'send', string>
  editMessage: Backend<'message.edit'>
  deleteMessage: Backend<'message.delete'>
  forwardMessage: Backend<'message.forward', string>
  addReaction: Backend<'reaction.add'>
  removeReaction: Backend<'reaction.remove'>
  sendReceipts: Backend<'receipt.send'>
  announceActivity: Backend<'activity.announce'>

  /** Answers the stored read position after the move; fails without an identity. */
  markRead: Backend<'chat.read', number>
  pinChat: Backend<'chat.pin'>
  muteChat: Backend<'chat.mute'>
  updateChatMeta: Backend<'chat.meta'>
  setInviteMode: Backend<'chat.access'>
  /** Answers the version of the new key. */
  rotateChatKey: Backend<'chat.key.rotate', number>
  setChatRetention: Backend<'chat.retention'>
  leave: Backend<'chat.leave'>
  returnTo: Backend<'chat.return', 'done' | 'not-left' | 'key-rotated' | 'no-key' | 'no-right'>
  purge: Backend<'chat.purge', 'done' | 'not-left'>
  /** Answers how many messages became visible. */
  materialize: Backend<'timeline.materialize', number>

  /** Answers the chat id, as does `joinChat`. */
  createChat: Backend<'chat.create', string>
  /** Settles when the chat is stored, and waits for no relay. */
  joinChat: (params: JoinByLinkParams) => Promise<string>
  /** Answers the link. */
  createInvite: Backend<'invite.create', string>
  describeInvite: Backend<'invite.describe', InviteDescription>
  grantSeat: Backend<'member.grant'>
  removeMember: Backend<'member.remove'>
  blockAdd: Backend<'block.add'>
  blockRemove: Backend<'block.remove'>

  /** Answers the file ids, in the order of the attachments. */
  sendFiles: Backend<'file.send', string[]>
  editFileInfo: Backend<'file.info'>
  deleteFile: Backend<'file.delete'>
  downloadFile: Backend<'file.download'>

  declareCollection: Backend<'collection.declare'>
  writeCollection: Backend<'collection.write'>
  /** Answers the pool's id, as does `updatePool`. */
  addPool: Backend<'pool.add', string>
  updatePool: Backend<'pool.update', string>
  removePool: Backend<'pool.remove'>
  poolKey: Backend<'pool.key', string>

  startCall: Backend<'call.start'>
  acceptCall: Backend<'call.accept'>
  declineCall: Backend<'call.decline'>
  leaveCall: Backend<'call.leave'>
  muteCall: Backend<'call.mute'>

  rotateProfileKey: () => Promise<KeyRotationReport>
  /** Answers the text of the account file. */
  exportAccount: Backend<'account.export', string>
}

type JoinByLinkParams = Extract<CommandParams['chat.join'], { link: string }>
