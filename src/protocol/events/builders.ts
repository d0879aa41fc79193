/*
 * Turns typed arguments into the protocol's compact event objects, for chats, membership,
 * messages, files, sync and calls. The builders hand a type code, the sender's DID and short-named
 * fields to `event`, which drops null and undefined, so an option that is not given leaves no
 * field behind. Empty strings, zero and false pass through it, and a builder that wants them gone
 * has to turn them into undefined first. Genesis, join and class declaration events also have
 * rules across fields, and their builders throw when these are broken. Field names are reused
 * between event types, so a field has a meaning only together with `T`.
 */
import { omitNullish } from '@/base/values'
import { GENESIS_BINDING_VERSION, isDeclaringChatMetadata, safeQuote } from '../codes'
import { getRandomValues, uint8ArrayToBase64 } from '../encoding'
import { clampFileInfoChanges } from './file-info'
import { parseGenesisClass } from '../trust/rules'
import type {
  ChatType,
  ClassFields,
  DidOwnershipProof,
  EncryptionMode,
  FileDescriptor,
  InfoBlock,
  InviteMode,
  KeyProof,
  MessageFormat,
  ProtocolEvent,
} from '../types'

/**
 * Accepts an explicit undefined as well as a missing member, so callers can forward values that
 * they may not have, even under `exactOptionalPropertyTypes`.
 */
type Options<Members> = { [Name in keyof Members]?: Members[Name] | undefined }

/** Builds an unsigned, unbound event, omitting null and undefined fields. */
const event = (T: string, S: string, members: Record<string, unknown> = {}): ProtocolEvent => ({
  T,
  S,
  ...omitNullish(members),
})

/**
 * Works for strings and lists alike. `''` and `[]` become undefined, which `event` then omits;
 * anything longer is returned as it is, not copied.
 */
const unlessEmpty = <Value extends { length: number }>(
  value: Value | null | undefined,
): Value | undefined => (value?.length ? value : undefined)

// Genesis, membership and keys

export interface ChatFeatures {
  readReceipts: boolean
  reactions: boolean
}

export interface GenesisOptions extends Options<{
  hotPublicKey: string
  chatAvatar: string
  /** In a direct chat, the participant who is not the creator. */
  targetDid: string
  /** Features set to false here are disabled permanently. */
  features: Options<ChatFeatures>
  /**
   * Replaced by a random one only if null or undefined, so an empty string does not trigger the
   * fallback.
   */
  nonce: string
}> {
  /**
   * Both modes stand outside `Options` and are therefore required.
   */
  encryptionMode: EncryptionMode
  inviteMode: InviteMode
}

/**
 * Returns an event that `parseGenesisClass` accepts, or throws with the reason it gave.
 * `targetDid` is ignored unless the chat is direct.
 */
export function buildGenesisEnvelope(
  did: string,
  chatName: string,
  chatType: ChatType,
  options: GenesisOptions,
): ProtocolEvent {
  const genesis = event('G', did, {
    cn: chatName,
    ct: chatType,
    cat: Date.now(),
    nce: options.nonce ?? genesisNonce(),
    em: options.encryptionMode,
    im: options.inviteMode,
    bv: GENESIS_BINDING_VERSION,
    pk: options.hotPublicKey,
    ca: options.chatAvatar,
    td: chatType === 'direct' ? options.targetDid : undefined,
    ft: switchedOff(options.features),
  })
  // The check runs on the finished event, not on the arguments, so it sees the fields exactly as
  // they will be sent, for example with `td` already removed from a group.
  const declared = parseGenesisClass(genesis)
  if (!declared.ok) throw new Error(`genesis: недопустимое объявление чата (${declared.reason})`)
  return genesis
}

/**
 * The 16 random bytes become 24 base64 characters. They keep two genesis events apart even if the
 * creator, the name and the millisecond are the same.
 */
export const genesisNonce = (): string => uint8ArrayToBase64(getRandomValues(new Uint8Array(16)))

function switchedOff(features: GenesisOptions['features']): Partial<ChatFeatures> | undefined {
  // Comparing with `=== false` keeps a feature that was not mentioned from being recorded as
  // disabled. `{ readReceipts: false, reactions: true }` becomes `{ readReceipts: false }`, as
  // spreading `false` adds nothing.
  const off = {
    ...(features?.readReceipts === false && { readReceipts: false }),
    ...(features?.reactions === false && { reactions: false }),
  }
  // An empty object is not nullish, so `event` would keep it as `ft: {}`.
  return Object.keys(off).length ? off : undefined
}

/**
 * The type cannot express that non-empty `keyProofs` require `didProof`; `buildJoinEnvelope`
 * enforces it when it runs.
 */
export type JoinOptions = Options<{
  inviteToken: string
  didProof: DidOwnershipProof
  mailboxPublicKey: string
  keyProofs: readonly KeyProof[]
}>

export function buildJoinEnvelope(
  did: string,
  hotPublicKey: string,
  name?: string,
  { inviteToken, didProof, mailboxPublicKey, keyProofs }: JoinOptions = {},
): ProtocolEvent {
  // Key proofs cannot be verified without the DID proof in the same event, so this fails before
  // such an event exists. An empty list passes and is omitted below.
  if (keyProofs?.length && !didProof)
    throw new Error('buildJoinEnvelope: kp без доказательства владения DID проверить нечем')
  return event('J', did, {
    pk: hotPublicKey,
    n: unlessEmpty(name),
    it: inviteToken,
    ...ownership(didProof),
    mb: mailboxPublicKey,
    kp: unlessEmpty(keyProofs),
  })
}

/**
 * Without a proof both fields are undefined and `event` drops them, so callers can spread the
 * result without a check.
 */
const ownership = (proof: DidOwnershipProof | undefined) => ({
  cpk: proof?.coldPublicKey,
  cps: proof?.signature,
})

export const buildLeaveEnvelope = (did: string) => event('L', did)

/**
 * `rs` holds the cold key proof here but the reason in a `CK` event, so a reader has to look at
 * `T` before interpreting it.
 */
export const buildKeyRotationEnvelope = (
  did: string,
  previousHotPublicKey: string,
  newHotPublicKey: string,
  coldKeyProof?: string,
  coldPublicKey?: string,
) =>
  event('K', did, {
    opk: previousHotPublicKey,
    npk: newHotPublicKey,
    rs: coldKeyProof,
    cpk: coldPublicKey,
  })

export const buildChatKeyRotationEnvelope = (
  did: string,
  newVersion: number,
  keyEpoch: string,
  reason?: string,
) => event('CK', did, { nv: newVersion, ke: keyEpoch, rs: reason })

/**
 * `S` is the member who invites and `p` the one invited. `ppk`, `n` and `rl` all describe the
 * invitee, whereas `n` in a join event is the sender's own name.
 */
export const buildInviteEnvelope = (
  did: string,
  inviteeDid: string,
  { publicKey, name, role }: Options<{ publicKey: string; name: string; role: string }> = {},
) => event('I', did, { p: inviteeDid, ppk: publicKey, n: name, rl: role })

export const buildRemoveEnvelope = (did: string, removedDid: string) =>
  event('R', did, { p: removedDid })

// Chat metadata and access

export const buildChatMetadataEnvelope = (
  did: string,
  { name, avatar, pictureFile }: Options<{ name: string; avatar: string; pictureFile: string }>,
) => event('CM', did, { cat: Date.now(), cn: unlessEmpty(name), ca: avatar, imf: pictureFile })

/**
 * `didProof` is required here, unlike in `JoinOptions`, so key proofs cannot arrive without it.
 */
export interface ClassDeclarationInput {
  chatId: string
  hotPublicKey: string
  didProof: DidOwnershipProof
  fields: ClassFields
  keyProofs?: readonly KeyProof[] | undefined
}

/**
 * Shares the type code `CM` with `buildChatMetadataEnvelope`, but carries class fields and proofs
 * in place of a name or picture. Throws if neither a class field nor a key proof remains once
 * empty values are dropped.
 */
export function buildClassDeclarationEnvelope(
  did: string,
  { chatId, hotPublicKey, didProof, fields, keyProofs }: ClassDeclarationInput,
): ProtocolEvent {
  // `||` is used because `event` would keep empty strings: `{ ct: 'group', td: '' }` must declare
  // `ct` alone.
  const declaration = event('CM', did, {
    cat: Date.now(),
    cb: chatId,
    pk: hotPublicKey,
    ...ownership(didProof),
    ct: fields.ct || undefined,
    em: fields.em || undefined,
    im: fields.im || undefined,
    td: fields.td || undefined,
    kp: unlessEmpty(keyProofs),
  })
  // The chat id, hot key and DID proof are filled in regardless and do not count as a declaration.
  // `{ ct: '' }` with an empty proof list therefore ends here.
  if (!isDeclaringChatMetadata(declaration))
    throw new Error('buildClassDeclarationEnvelope: объявлять нечего')
  return declaration
}

export const buildAccessChangeEnvelope = (did: string, inviteMode: InviteMode) =>
  event('AC', did, { im: inviteMode })

// Messages, reactions, receipts and presence

export type MessageOptions = Options<{
  format: MessageFormat
  replyTo: string
  /** Ignored unless `replyTo` is set. */
  quote: string
  attachments: readonly unknown[]
  fileRefs: readonly string[]
}>

/**
 * An empty text is kept as `m: ''`, for instance when a message consists of files only. An empty
 * `replyTo` counts as no reply and takes the quote with it.
 */
export const buildMessageEnvelope = (
  did: string,
  text: string,
  { format, replyTo, quote, attachments, fileRefs }: MessageOptions = {},
) =>
  event('M', did, {
    m: text,
    mf: format,
    t: unlessEmpty(replyTo),
    q: replyTo ? safeQuote(quote) : undefined,
    a: unlessEmpty(attachments),
    fr: unlessEmpty(fileRefs),
  })

/**
 * Without `format` the edit has no `mf`; the format of the edited message is not looked up here.
 */
export const buildEditEnvelope = (
  did: string,
  messageId: string,
  text: string,
  format?: MessageFormat,
) => event('E', did, { t: messageId, m: text, mf: format })

export const buildDeleteEnvelope = (did: string, messageId: string) =>
  event('D', did, { t: messageId })

/**
 * `em` is the emoji here, but the encryption mode in genesis and class declaration events.
 */
export const buildReactionEnvelope = (did: string, messageId: string, emoji: string) =>
  event('RC', did, { t: messageId, em: emoji })

/**
 * Repeats the emoji, so the event names one particular reaction to the message.
 */
export const buildReactionRemoveEnvelope = (did: string, messageId: string, emoji: string) =>
  event('RX', did, { t: messageId, em: emoji })

/** Builds an empty read receipt. The caller adds the message ids and the read time. */
export const buildReadReceiptEnvelope = (did: string) => event('RR', did)

export const buildReadPositionEnvelope = (did: string, lastReadTs: number) =>
  event('RP', did, { lrt: lastReadTs })

/**
 * `on` is sent even when false, so the end of an activity is stated explicitly. The flags of a
 * call join event are omitted in that case.
 */
export const buildTypingIndicatorEnvelope = (did: string, activity: string, on: boolean) =>
  event('TY', did, { act: activity, on })

/**
 * `pa` returns the id of the query, which lets the asker match the answer to it. The device goes
 * into `dv`, not into `D` as in call events, and `fg` is present even when false.
 */
export const buildPresenceAnswerEnvelope = (
  did: string,
  queryId: string,
  deviceId: string,
  foreground: boolean,
  client: Options<{ kind: string; version: string; platform: string }> = {},
) =>
  event('PR', did, {
    pa: queryId,
    dv: deviceId,
    fg: foreground,
    cl: client.kind,
    cv: client.version,
    cp: client.platform,
  })

// Files and stickers

export const buildFileAddedEnvelope = (did: string, file: FileDescriptor) =>
  event('FA', did, { f: file, fid: file.id, fch: file.chunks })

/**
 * `t` holds the file id here, as in a deletion, while a file's `FA` event has it in `fid`. The
 * blocks go through `clampFileInfoChanges` before they are sent.
 */
export const buildFileInfoEnvelope = (did: string, fileId: string, info: readonly InfoBlock[]) =>
  event('FI', did, { t: fileId, info: clampFileInfoChanges(info) })

export const buildFileDeletedEnvelope = (did: string, fileId: string) =>
  event('FD', did, { t: fileId })

export const buildStickerPackEnvelope = (did: string, manifest: object) =>
  event('SP', did, { sp: manifest })

// Legacy sync protocol

export const buildSyncRequestEnvelope = (
  did: string,
  requestId: string,
  chunkHashes: Record<string, unknown>,
  membersHash?: string,
) => event('SQ', did, { rid: requestId, ch: chunkHashes, mh: membersHash })

/**
 * `rid` repeats the id of the request, and the acknowledgement carries it too, which ties the
 * three events of one exchange together.
 */
export const buildSyncResponseEnvelope = (
  did: string,
  requestId: string,
  rawEvents: readonly unknown[],
  membersHash?: string,
) => event('SR', did, { rid: requestId, re: rawEvents, mh: membersHash })

/**
 * A count of 0 is still sent, since `event` drops only null and undefined.
 */
export const buildSyncAckEnvelope = (did: string, requestId: string, receivedCount: number) =>
  event('SA', did, { rid: requestId, rc: receivedCount })

// Calls (times are in milliseconds)

/** Addresses a call event to some of the members. All can read it, but it concerns nobody else. */
export const addressCallEvent = (
  event: ProtocolEvent,
  dids: readonly string[] | undefined,
): ProtocolEvent => (dids?.length ? { ...event, pd: dids } : event)

/**
 * The default start time is taken anew on each call. To build another offer for the same call with
 * the same `st`, pass the earlier `startedAt`.
 */
export const buildCallOfferEnvelope = (
  did: string,
  callId: string,
  media: 'audio' | 'video',
  device?: string,
  startedAt = Date.now(),
) => event('CO', did, { cid: callId, md: media, D: device, st: startedAt })

export const buildCallEnterEnvelope = (did: string, callId: string, device?: string) =>
  event('CN', did, { cid: callId, D: device })

export const buildCallExitEnvelope = (did: string, callId: string, device?: string) =>
  event('CX', did, { cid: callId, D: device })

/**
 * The default applies only if `reason` is undefined, so pass undefined to name a device and keep
 * `declined`.
 */
export const buildCallRejectEnvelope = (
  did: string,
  callId: string,
  reason = 'declined',
  device?: string,
) => event('CR', did, { cid: callId, dr: reason, D: device })

/**
 * `st` is in milliseconds but `dur` in seconds: a call of a minute and a half has `dur: 90`.
 */
export const buildCallEndEnvelope = (
  did: string,
  callId: string,
  startedAt: number,
  durationSeconds: number,
  participants: readonly string[],
) => event('CE', did, { cid: callId, st: startedAt, dur: durationSeconds, ps: participants })

export type CallJoinOptions = Options<{
  device: string
  hold: boolean
  mute: boolean
  /** The participant only receives media and sends none. */
  recv: boolean
  /** How long people have talked in the call. */
  secondsTalked: number
  /** Set if the call was moved to this device, and higher each time. The user's other devices then leave it. */
  turn: number
}>

/**
 * False flags become undefined and vanish, so `{ hold: false, mute: true }` adds only `mute`, and
 * a missing flag means false. `secondsTalked` and `turn` are not converted, so a 0 in either is
 * sent.
 */
export const buildCallJoinEnvelope = (
  did: string,
  callId: string,
  startedAt: number,
  { device, hold, mute, recv, secondsTalked, turn }: CallJoinOptions = {},
) =>
  event('CJ', did, {
    cid: callId,
    st: startedAt,
    dur: secondsTalked,
    D: device,
    hold: hold || undefined,
    mute: mute || undefined,
    recv: recv || undefined,
    turn,
  })

/**
 * Carries no call id, unlike the other call events built here, so it is not tied to a particular
 * call.
 */
export const buildCallQueryEnvelope = (did: string, device?: string) =>
  event('CQ', did, { D: device })

/**
 * Has the same fields as the `CN` and `CX` events; only the type code tells them apart.
 */
export const buildCallLeaveEnvelope = (did: string, callId: string, device?: string) =>
  event('CL', did, { cid: callId, D: device })

/**
 * Has the same fields as a `CR` event, but the reason has no default and must be given.
 */
export const buildCallDeclineEnvelope = (
  did: string,
  callId: string,
  reason: string,
  device?: string,
) => event('CD', did, { cid: callId, dr: reason, D: device })

/** Builds a WebRTC signaling message addressed to one device of one member. */
export const buildCallSignalEnvelope = (
  did: string,
  callId: string,
  peerDid: string,
  signal: unknown,
  device?: string,
  peerDevice?: string,
) => event('CS', did, { cid: callId, pd: peerDid, sd: signal, D: device, pv: peerDevice })
