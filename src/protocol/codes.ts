import type {
  ChatType,
  ClassFields,
  MessageFormat,
  ProtocolEvent,
  StreamType,
  TrustVerdict,
} from './types'

/** All log streams, highest priority first. */
export const STREAM_TYPES: readonly StreamType[] = [
  'membership',
  'messages',
  'media',
  'reactions',
  'threads',
  'receipts',
  'stickers',
  'calls',
]

export const STREAM_PRIORITY = Object.fromEntries(
  STREAM_TYPES.map((stream, priority) => [stream, priority]),
) as Record<StreamType, number>

export const SYNCED_STREAM_TYPES = STREAM_TYPES.filter((stream) => stream !== 'threads')

/** The only streams that are synced for an unencrypted chat. */
export const PUBLIC_CHANNEL_STREAM_TYPES: readonly StreamType[] = [
  'membership',
  'messages',
  'media',
]

const CODES_BY_STREAM: Record<StreamType, string> = {
  membership: 'G J L K CK I R CM AC SC',
  messages: 'M E D ST',
  media: 'FA FD FI',
  reactions: 'RC RX',
  threads: 'TM TE TD',
  receipts: 'RR',
  stickers: 'SP',
  calls: 'CO CN CX CE CR',
}

/** Maps each logged event code to its stream. */
export const EVENT_TYPE_TO_STREAM: ReadonlyMap<string, StreamType> = new Map(
  STREAM_TYPES.flatMap((stream) =>
    CODES_BY_STREAM[stream].split(' ').map((code) => [code, stream] as const),
  ),
)

const codes = (list: string): ReadonlySet<string> => new Set(list.split(' '))

/** Event codes that make up a chat's history. */
export const PERSISTENT_TYPES = codes(
  'G M E D J L K CK I R RC RX TM TE TD FA FD FI CM AC CO CN CX CE CR SC',
)
export const EPHEMERAL_TYPES = codes(
  'SQ SR SA CSA CRQ CRS TY PR RR RP BRQ BRS BRN BRA BRC BSC CJ CQ CL CD CS FW',
)
export const STATE_TYPES = codes('SV')

/** Event codes that are split into a metadata part and a content part. */
export const CONTENT_BEARING_TYPES = codes(
  'CK M E RC RX FA TM TE J RR CS CO CN CX CE CR CJ CQ CL CD SC SV PR FW',
)
/** Event codes whose content is not decrypted if the sender is blocked. */
export const BLOCKED_CONTENT_TYPES = codes('M E D RR RC RX FA')
const BLOB_TYPES = codes('BRQ BRS BRN BRA BRC BSC')
const CALL_TYPES = codes('CO CN CX CE CR CJ CQ CL CD CS')
const DEFERRED_TYPES = codes('G J CSA CRQ CRS SQ SR SA')
const SYNC_TYPES = codes('CSA CRQ CRS')

export const isLoggedType = (code: string) => EVENT_TYPE_TO_STREAM.has(code)
export const isPersistentType = (code: string) => PERSISTENT_TYPES.has(code)
export const isEphemeralType = (code: string) => EPHEMERAL_TYPES.has(code)
export const isStateType = (code: string) => STATE_TYPES.has(code)
export const isNeverLoggedType = (code: string) =>
  (isEphemeralType(code) || isStateType(code)) && !isLoggedType(code)
export const isContentBearingType = (code: string) => CONTENT_BEARING_TYPES.has(code)
export const isBlockedContentType = (code: string) => BLOCKED_CONTENT_TYPES.has(code)
export const isBlobProtocol = (code: string) => BLOB_TYPES.has(code)
export const isCallEnvelopeType = (code: string) => CALL_TYPES.has(code)
export const classifyStream = (code: string): StreamType =>
  EVENT_TYPE_TO_STREAM.get(code) ?? 'messages'

/**
 * How an event's sender is checked. "seated" requires a seat at the event's time; "deferred" leaves
 * the check to the genesis, join or history-access rules.
 */
export type SenderCheckClass = 'unsigned' | 'deferred' | 'unclassified' | 'seated'

export function senderCheckClass(code: string): SenderCheckClass {
  if (isBlobProtocol(code)) return 'unsigned'
  if (DEFERRED_TYPES.has(code)) return 'deferred'
  return code === 'LR' ? 'unclassified' : 'seated'
}

export const senderCheckClassOf = (event: ProtocolEvent): SenderCheckClass =>
  isDeclaringChatMetadata(event) ? 'deferred' : senderCheckClass(event.T)

const isKind = (code: string) => (event: ProtocolEvent) => event.T === code

export const isMessageEnvelope = isKind('M')
export const isEditEnvelope = isKind('E')
export const isDeleteEnvelope = isKind('D')
export const isJoinEnvelope = isKind('J')
export const isLeaveEnvelope = isKind('L')
export const isKeyRotationEnvelope = isKind('K')
export const isInviteEnvelope = isKind('I')
export const isRemoveEnvelope = isKind('R')
export const isGenesisEnvelope = isKind('G')
export const isChatMetadataEnvelope = isKind('CM')
export const isAccessChangeEnvelope = isKind('AC')
export const isReadPositionEnvelope = isKind('RP')
export const isTypingIndicatorEnvelope = isKind('TY')
export const isNewSyncEnvelope = (event: ProtocolEvent) => SYNC_TYPES.has(event.T)

export const CLASS_FIELDS = ['ct', 'em', 'im', 'td'] as const

/** Whether a chat class field is set, meaning not undefined, null or empty. */
export const isDeclared = (value: unknown): boolean =>
  value !== undefined && value !== null && value !== ''

export const hasClassFields = (record: ClassFields): boolean =>
  CLASS_FIELDS.some((field) => isDeclared(record[field]))

/**
 * Whether a chat metadata event declares the chat's class. Such an event carries its own proofs.
 */
export const isDeclaringChatMetadata = (event: ProtocolEvent): boolean =>
  event.T === 'CM' && (Boolean(event.kp) || hasClassFields(event))

export const MESSAGE_FORMATS: readonly MessageFormat[] = ['md', 'adoc', 'html']

export const safeMessageFormat = (value: unknown): MessageFormat | undefined =>
  MESSAGE_FORMATS.find((format) => format === value)

export const safeQuote = (value: unknown): string | undefined =>
  typeof value === 'string' && value ? value : undefined

export const CHAT_TYPES: readonly ChatType[] = ['direct', 'group', 'channel']
export const DEFAULT_CHAT_TYPE: ChatType = 'group'

export const isChatDirect = (type: unknown) => type === 'direct'
export const isChatChannel = (type: unknown) => type === 'channel'
export const isValidChatType = (type: unknown): type is ChatType =>
  CHAT_TYPES.some((known) => known === type)

export function normalizeChatType(type: unknown): ChatType {
  if (type === 'private') return 'direct'
  return isValidChatType(type) ? type : DEFAULT_CHAT_TYPE
}

/**
 * If a chat's genesis has this version, the chat accepts only events fully bound to their envelope.
 */
export const GENESIS_BINDING_VERSION = 1

export const isLanguageTag = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 35 && /^[a-z]{2,3}(-[A-Za-z0-9]{2,8})*$/.test(value)

/**
 * Of two call participants, the one whose id sorts first creates the WebRTC offer; the other is the
 * polite peer.
 */
export const shouldCreateOffer = (own: string, peer: string): boolean => own < peer

export const TrustLevel = {
  VERIFIED: 'verified',
  SUSPICIOUS: 'suspicious',
  REJECTED: 'rejected',
} as const

export const verified = (reason?: string): TrustVerdict => ({
  level: TrustLevel.VERIFIED,
  ...(reason !== undefined && { reason }),
  shouldPropagate: true,
  shouldStore: true,
})

export const suspicious = (reason: string): TrustVerdict => ({
  level: TrustLevel.SUSPICIOUS,
  reason,
  shouldPropagate: false,
  shouldStore: true,
})

export const rejected = (reason: string, metadata?: Record<string, unknown>): TrustVerdict => ({
  level: TrustLevel.REJECTED,
  reason,
  shouldPropagate: false,
  shouldStore: false,
  ...(metadata && { metadata }),
})
