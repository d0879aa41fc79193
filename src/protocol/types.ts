// Types shared by all layers of the messaging engine.

/**
 * A chat event. `T` is the event type code and `S` the sender's DID. Other fields are unvalidated.
 */
export interface ProtocolEvent {
  T: string
  S: string
  [field: string]: unknown
}

/**
 * The wrapper in which an event is sent to relays and stored in the log. Unknown fields are
 * preserved.
 */
export interface TransportEnvelope {
  v: 3
  /** The envelope's id, which is also the event's id. */
  id: string
  /** Chat id. */
  c: string
  /** The sender's timestamp, in microseconds. */
  ts: number
  /** The metadata part: encrypted, or base64 JSON in unencrypted chats. */
  e: string
  route?: string
  /** Frame class, set on sync frames and file chunks. */
  cl?: FrameClass
  sy?: FrameClass
  /** For a sync response, the session tag of the requester. */
  rt?: string
  /** The content part. */
  p?: string
  k?: WrappedKeyEntry[]
  pow?: ProofOfWork
  /** The data of one file chunk. */
  b?: string
  pm?: string
  pc?: string
}

export type FrameClass = 'a' | 'q' | 'r' | 'b'

export interface ProofOfWork {
  epoch: number
  nonce: string
}

/** A message key wrapped for one recipient, who finds it by the blind id `d`. */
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

/** A chat's class: its type, encryption mode and invite mode, declared at creation. */
export interface ChatClassDeclaration {
  form: ChatType
  encryption: EncryptionMode
  invite: InviteMode
}

/**
 * A chat class in wire form: chat type, encryption mode, invite mode and a direct chat's target
 * DID.
 */
export interface ClassFields {
  ct?: unknown
  em?: unknown
  im?: unknown
  td?: unknown
  [field: string]: unknown
}

/** A cold key's signature stating that a hot key belongs to its DID. */
export interface DidOwnershipProof {
  coldPublicKey: string
  signature: string
}

/** An earlier hot key and the cold key's signature over it. */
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

/** The seat fields that signature and permission checks need. */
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

/** Looks up a chat's seats. Each implementation decides whether inactive seats are included. */
export interface IntroductionProvider {
  getIntroductions(chatId: string): Promise<IntroductionView[]>
  findByDid(chatId: string, did: string): Promise<IntroductionView | null | undefined>
}

/**
 * File metadata from one source, such as ID3 tags or the sender's notes, with references to related
 * files.
 */
export interface InfoBlock {
  /** The source of the metadata, such as "id3" or "user". */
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

/** Everything a member needs to download, decrypt and verify a file. */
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
  /** Root hash of the unencrypted file. */
  hash: string
  thumb?: string
  w?: number
  h?: number
  /** Duration in seconds. */
  dur?: number
  /** Waveform of a voice message, with samples from 0 to 255. */
  wf?: number[]
  info?: InfoBlock[]
  /** Id of the cover file. */
  cov?: string
  role?: string
  /** For a cover or part, the id of the file it belongs to. */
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
  /** The invite to the sticker's pack, up to 150 KB. Not validated: read it with `readPackInvite`. */
  pi?: Record<string, unknown>
  /** Set by a local node in place of `pi`: the pack can be joined through the node. */
  joinable?: true
}

/** A message as stored in the database and shown in the timeline. */
export interface MessageView {
  id: string
  chatId: string
  /** The sender's DID, or the local avatar id for a message sent from this device. */
  senderAvatarId: string
  senderName?: string
  type: string
  content: string
  originalContent?: string
  format?: MessageFormat
  createdAt: Date
  ts: number
  clockOffset?: number
  /** Where it stands in the chat (µs), if that is not when it was sent. */
  orderKey?: number
  status: MessageStatus
  /** When a relay accepted it from this device: in microseconds, by the relay's clock. */
  acceptedAt?: number
  encryptionLevel?: EncryptionMode
  /** Set if the message has content that could not be decrypted. */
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
  /** The author's clock, by which edits are ordered. */
  lastEditedAt?: Date
  /** How far that clock was ahead of the relay's at the last edit. */
  editClockOffset?: number
  isDeleted?: boolean
  deletedAt?: Date
  deletedBy?: string
  /** Sort key in microseconds. */
  pos?: number
  sending?: 1
  terms?: string[]
}

/** The data of a membership or system message. Which fields are present depends on its type. */
export interface TechnicalData {
  type?: string
  chatId?: string
  timestamp?: Date | string
  /** True if the event's signature covers its timestamp. */
  bound?: boolean
  /** The member that the message is about. */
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
  /** Unvalidated; verify before use. */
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
  [field: string]: unknown
}

/**
 * The data that one logged call event contributes to its call record. Times are in milliseconds.
 */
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
  /** Whether the event belongs to an attempt to restore another call that nobody had answered yet. */
  isRedial?: true
}

/** String-based crypto primitives, passed as an argument to the payload functions. */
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
