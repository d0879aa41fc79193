// The records that all rooms of the engine speak about.

/** One chat event. `T` is its kind, `S` the sender's DID; all else is read where it is needed. */
export interface ProtocolEvent {
  T: string
  S: string
  [member: string]: unknown
}

/** One event as it travels to the relays and rests in the log. Unknown members are kept. */
export interface TransportEnvelope {
  v: 3
  /** Also the id of the event inside. */
  id: string
  /** Chat id. */
  c: string
  /** The sender's time, in microseconds. */
  ts: number
  /** The metadata part: sealed, or packed open in chats without encryption. */
  e: string
  route?: string
  /** Frame class of sync frames and file chunks. */
  cl?: FrameClass
  sy?: FrameClass
  /** Session tag of the node that asked, on sync answers. */
  rt?: string
  /** The content part. */
  p?: string
  k?: WrappedKeyEntry[]
  pow?: ProofOfWork
  /** Bytes of one file chunk. */
  b?: string
  pm?: string
  pc?: string
}

export type FrameClass = 'a' | 'q' | 'r' | 'b'

export interface ProofOfWork {
  epoch: number
  nonce: string
}

/** A message key wrapped for one reader, who finds it by the blind id `d`. */
export interface WrappedKeyEntry {
  d: string
  k: string
}

export type StreamType =
  | 'membership'
  | 'messages'
  | 'media'
  | 'reactions'
  | 'threads'
  | 'receipts'
  | 'stickers'
  | 'calls'

export type ChatType = 'direct' | 'group' | 'channel'
export type EncryptionMode = 'none' | 'basic' | 'enhanced'
export type InviteMode = 'open' | 'closed'
export type MessageFormat = 'md' | 'adoc' | 'html'

/** The class of a chat, fixed at its founding. */
export interface ChatClassDeclaration {
  form: ChatType
  encryption: EncryptionMode
  invite: InviteMode
}

/** The class as events carry it: form, encryption, invite mode and target of a direct chat. */
export interface ClassFields {
  ct?: unknown
  em?: unknown
  im?: unknown
  td?: unknown
  [member: string]: unknown
}

/** A cold key's word that a hot key belongs to its DID. */
export interface DidOwnershipProof {
  coldPublicKey: string
  signature: string
}

/** An earlier hot key with the cold key's signature for it. */
export interface KeyProof {
  pk: string
  cps: string
}

export interface TrustVerdict {
  level: 'verified' | 'suspicious' | 'rejected'
  reason?: string
  shouldPropagate: boolean
  shouldStore: boolean
  metadata?: Record<string, unknown>
}

/** What signature and right checks need to know of a member. */
export interface IntroductionView {
  avatarDid: string
  avatarId: string
  avatarName?: string
  hotPublicKey: string
  coldPublicKeyHash?: string
  isActive: boolean
  roles: string[]
  inviterDid?: string
  /** When the seat's hot key was announced. */
  hotKeyAt?: Date | string
}

/** Answers the seats of a chat. Which ones (active, closed too) is the maker's promise. */
export interface SeatSource {
  getIntroductions(chatId: string): Promise<IntroductionView[]>
  findByDid(chatId: string, did: string): Promise<IntroductionView | null | undefined>
}

/** What one source tells about a file: tags, the sender's notes, links to its parts. */
export interface InfoBlock {
  /** The source. */
  t: string
  v: Record<string, string | number>
  r?: InfoReference[]
}

export interface InfoReference {
  k: string
  /** File id. */
  id: string
  lang?: string
}

/** All that a member needs to fetch, open and check a file. */
export interface FileDescriptor {
  id: string
  name: string
  mime: string
  size: number
  /** Hashes of the encrypted chunks, in file order. */
  chunks: string[]
  chunkSize: number
  /** File key, base64. */
  ek: string
  iv: string
  /** Root hash of the plain file. */
  hash: string
  thumb?: string
  w?: number
  h?: number
  /** Seconds. */
  dur?: number
  /** Waveform of a voice message, 0 to 255. */
  wf?: number[]
  info?: InfoBlock[]
  /** Id of the cover file. */
  cov?: string
  role?: string
  /** The file that this cover or part belongs to. */
  of?: string
}

export type MessageStatus = 'pending' | 'sent' | 'delivered' | 'read' | 'failed'

export interface ForwardedFrom {
  originalMessageId?: string
  originalSenderId?: string
  originalSenderName?: string
  originalTimestamp?: Date
  originalChatId?: string
  originalChatName?: string
  originalContentSig?: unknown
}

export interface StickerMeta {
  pk: string
  sk: string
  format?: string
  pi?: string
  [member: string]: unknown
}

/** One message as the timeline shows it and the database keeps it. */
export interface MessageView {
  id: string
  chatId: string
  /** A DID; for an own message made on this device, the local identity's id. */
  senderAvatarId: string
  senderName?: string
  type: string
  content: string
  originalContent?: string
  format?: MessageFormat
  createdAt: Date
  ts: number
  clockOffset?: number
  status: MessageStatus
  encryptionLevel?: EncryptionMode
  /** The content part was there and could not be opened. */
  undecrypted?: true
  replyToId?: string
  quote?: string
  fileRefs?: string[]
  stickerMeta?: StickerMeta
  forwardedFrom?: ForwardedFrom
  csg?: unknown
  technicalData?: TechnicalData
  call?: CallFacts
  targetMessageId?: string
  isEdited?: boolean
  editCount?: number
  lastEditedAt?: Date
  isDeleted?: boolean
  deletedAt?: Date
  deletedBy?: string
  /** Order key in microseconds. */
  pos?: number
  sending?: 1
  terms?: string[]
}

/** The facts of a membership or system message. Which are there depends on its type. */
export interface TechnicalData {
  type?: string
  chatId?: string
  timestamp?: Date | string
  /** The event was signed with its time. */
  bound?: boolean
  /** Whom the message is about. */
  avatarDid?: string
  avatarName?: string
  avatarImage?: string
  avatarImageFile?: string
  avatarLanguage?: string
  participantDid?: string
  participantPublicKey?: string
  inviterDid?: string
  removedBy?: string
  role?: string
  mutedUntil?: number
  hotPublicKey?: string
  coldPublicKey?: string
  didProof?: DidOwnershipProof
  /** As received; whoever uses them checks them. */
  keyProofs?: unknown
  mailboxPublicKey?: string
  inviteToken?: string
  previousHotPublicKey?: string
  newHotPublicKey?: string
  coldKeyProof?: string
  newVersion?: number
  keyEpoch?: string
  reason?: string
  chatName?: string
  chatType?: string
  chatAvatar?: string
  chatPictureFile?: string
  targetDid?: string
  isCreator?: boolean
  encryptionMode?: string
  inviteMode?: string
  bindingVersion?: number
  changedAt?: number
  classFields?: ClassFields
  [member: string]: unknown
}

/** What one logged call event says of its call. Times are milliseconds. */
export interface CallFacts {
  cid: string
  chatId: string
  initiator: string
  startedAt: number
  media: 'audio' | 'video'
  participants: string[]
  spots?: string[]
  leftSpots?: string[]
  leftDeliberately?: string[]
  durationSec?: number
  endedTs?: number
  rejectedBy?: string[]
}

/** Text in, text out: the primitives that payload functions take as an argument. */
export interface CryptoProvider {
  generateAESKey(): Promise<string>
  encryptAESGCM(text: string, key: string): Promise<{ ciphertext: string; iv: string }>
  decryptAESGCM(box: { ciphertext: string; iv: string }, key: string): Promise<string>
  generateECDHKeyPair(): Promise<{ publicKey: string; privateKey: string }>
  deriveSharedKey(privateKey: string, publicKey: string): Promise<string>
  sign(text: string, privateKey: string): Promise<{ signature: string }>
  verify(text: string, signature: string, publicKey: string): Promise<boolean>
  sha256(text: string): Promise<string>
  hmacSha256(message: string, key: string): Promise<string>
  randomBytes(count: number): string
  arrayBufferToBase64(bytes: ArrayBuffer | Uint8Array): string
  base64ToArrayBuffer(text: string): ArrayBuffer
  arrayBufferToHex(bytes: ArrayBuffer | Uint8Array): string
}
