/*
 * Converts the values that the engine's views produce into the plain objects that a node sends for
 * the same views. VIEW_STATES holds one function for each view; the larger ones hand their rows to
 * helpers for messages, calls, files and members. Most of the work is renaming, flattening and
 * changing units, and it depends on the arguments alone, except that `didOf` looks up the current
 * identity, `call` asks the call service and some texts are translated. A member that ends up
 * undefined vanishes when the state is written as JSON.
 */
import { currentIdentity } from '@/account/current-user'
import { callService } from '@/calls/service/page-service'
import type { MemberEntry, TimelineRow, ViewName, ViewValues } from '@/client/contract/types'
import { translate } from '@/locales'
import { pictureChange } from '@/text/previews'
import { accessModeOf, systemLineSegments } from '@/views/messages/parts/line-segments'
import type { Frame } from '../../frame'
import { thumbIdOf } from './files'

// Turns the engine's view values into the node's states. Dates become ISO strings when the state is
// written as JSON, so only times in microseconds need a conversion.

const micros = (date: Date | undefined): number | undefined => date && date.getTime() * 1000

/** On the wire, an own message has the sender's DID, as everybody else's has. */
export const didOf = (id: string | undefined): string | undefined => {
  // The identity is looked up on each call, so a change of account takes effect at once. While
  // there is none, ids pass unchanged. If the own id is 'u7' with the DID 'did:anna', then 'u7'
  // becomes 'did:anna' and 'did:boris' stays as it is.
  const self = currentIdentity()
  return self && id === self.id ? self.did : id
}

/**
 * Only the phases that are spelled differently on the wire are listed. `call` passes others
 * through as they are.
 */
const CALL_PHASES: Readonly<Record<string, string>> = {
  'ringing-out': 'ringing_out',
  'ringing-in': 'ringing_in',
}

/** What the page calls each system message, and what the node calls it. */
const SYSTEM_KINDS: ReadonlyMap<string, string> = new Map([
  ['genesis', 'genesis'],
  ['avatar_introduction', 'join'],
  ['leave', 'leave'],
  ['participant_removed', 'removed'],
  ['key_rotation', 'key_rotation'],
  ['chat_metadata', 'chat_meta'],
  ['access_change', 'access_change'],
  ['chat_key_rotation', 'key_epoch'],
  ['system', 'other'],
  // The wire has no name for it, so the line travels as the text of the message.
  ['invite', 'other'],
])

/**
 * Used with `satisfies`, this checks each function against the value of its view, yet VIEW_STATES
 * keeps its exact keys. Callers can therefore use `VIEW_STATES.chats` without testing for
 * undefined, although the members here are optional.
 */
type StateOf = { [Name in ViewName]?: (value: ViewValues[Name]) => object }

/** The views that the engine serves. */
export const VIEW_STATES = {
  // In `last.message` the spread comes last, so an id or author that `lastMessage` brings itself
  // wins over the ones taken from the row. `last.ts` is in microseconds, but `leftAt` stays a date
  // and goes out as an ISO string.
  chats: (rows) => ({
    chats: rows.map((row) => ({
      id: row.id,
      title: row.title,
      last: {
        ts: micros(row.lastActivity),
        text: row.lastMessagePreview,
        author: row.lastMessageSenderName,
        message: row.lastMessage && {
          id: row.lastMessageId,
          authorId: didOf(row.lastMessageSenderId),
          ...row.lastMessage,
        },
      },
      classKnown: row.classKnown ?? Boolean(row.encryptionMode),
      readReceipts: row.readReceipts,
      reactions: row.reactions,
      exchange: row.exchange,
      muted: row.mutedUntil,
      unread: row.unreadCount,
      read: row.readAt,
      late: row.late,
      pinned: row.isPinned,
      retention: row.retention,
      kind: row.type,
      encryption: row.encryptionMode,
      invite: row.inviteMode,
      peer: row.peer,
      createdBy: didOf(row.createdBy),
      isSystem: row.isSystem,
      leftAt: row.leftAt,
      purgeAt: row.purgeAt,
      returnable: row.returnable,
      isRemoved: row.isRemoved,
      avatar: row.avatar,
      pictureFile: row.pictureFile,
      assemblyMissing: row.assemblyMissing,
      classHint: row.classHint,
    })),
  }),
  // Whatever is not named here, such as `hasOlder` or `olderEdge`, passes through in `window`. A
  // field added to the engine's value therefore reaches the wire unless it is taken out here.
  timeline: ({ messages, files = [], chatId: _chat, ...window }) => {
    // The files are converted once and shared by the messages that refer to them. A reference
    // without a record in this map still goes out, as an object with only its id.
    const fileOf = new Map(files.map((file) => [file.id, fileState(file)]))
    return { ...window, messages: messages.map((message) => messageState(message, fileOf)) }
  },
  // Both groups travel in one list, in which `status: 'former'` marks those who have left. The
  // rest is the state of the key rotation, which keeps its names.
  members: ({ active, former, chatId: _chat, loaded: _loaded, ...rotation }) => ({
    ...rotation,
    members: [...active.map(memberState), ...former.map(formerState)],
  }),
  periods: ({ periods }) => ({ periods }),
  files: ({ files }) => ({ files: files.map(fileState) }),
  sending: ({ sending }) => ({ sending }),
  reactions: ({ reactions }) => ({
    reactions: reactions.map(({ messageId, emoji, senderDid, senderName, createdAt }) => ({
      message: messageId,
      emoji,
      author: { id: senderDid, name: senderName },
      ts: micros(createdAt),
    })),
  }),
  receipts: ({ receipts }) => ({
    receipts: receipts.map(({ messageId, senderDid, senderName, readAt }) => ({
      message: messageId,
      author: { id: senderDid, name: senderName },
      readAt: micros(readAt),
    })),
  }),
  presence: ({ presence }) => ({ presence }),
  collections: ({ collections }) => ({ collections }),
  collection: ({ values }) => ({ values }),
  playlists: (value) => value,
  profile: (value) => value,
  // The first two members are defaults. If the value has its own `health` or `node`, that replaces
  // the default as a whole.
  connection: (value) => ({ health: 'ok', node: { version: 'development' }, ...value }),
  diagnostics: (value) => value,
  route: ({ serving, pending, reason }) => ({ serving, pending, reason }),
  // Unlike the times of messages, this one is in milliseconds.
  pools: ({ pools }) => ({
    pools: pools.map((pool) => ({ ...pool, createdAt: pool.createdAt?.getTime() })),
  }),
  call({ chatId, callerDid, phase, participants, ...call }) {
    // The engine's view does not tell who is muted or only listens. It lists the same people in the
    // same order.
    const service = callService()?.viewFor(chatId)
    return {
      listenOnly: service?.listenOnly,
      ...call,
      participants: participants.map(({ did, ...participant }, at) => {
        // People are matched by position, not by DID, so the order of both lists must stay the
        // same. Without a service both fields are undefined. They stand before the spread, so what
        // the engine's participant says itself wins: `listenOnly: true` survives.
        const { muted, listenOnly } = service?.participants[at] ?? {}
        return { id: did, muted, listenOnly, ...participant }
      }),
      phase: CALL_PHASES[phase] ?? phase,
      caller: callerDid,
    }
  },
  knocks: (value) => value,
  space: (value) => value,
  blocked: (value) => value,
} satisfies StateOf

function messageState(row: TimelineRow, files: ReadonlyMap<string, Frame>): Frame {
  // Undefined for types that are not system messages, so it serves below both as the name and as
  // the test for one.
  const system = SYSTEM_KINDS.get(row.type)
  const { technicalData: facts, forwardedFrom: origin, stickerMeta: sticker } = row
  // The order of the tests in `kind` matters: a system message stays one even if it has files, and
  // a call comes before files. Stickers and forwards have no kind of their own; without files they
  // are "text", and their `sticker` or `forwarded` member tells them apart.
  return {
    id: row.id,
    author: { id: didOf(row.senderAvatarId), name: row.senderName },
    text: row.type === 'invite' ? inviteLine(row) : row.content,
    kind: system ? 'system' : row.call ? 'call' : row.fileRefs?.length ? 'file' : 'text',
    ts: row.ts,
    clockOffset: row.clockOffset,
    pos: row.pos,
    tsUntrusted: row.tsUntrusted,
    status: row.status,
    undecrypted: row.undecrypted,
    encryption: row.encryptionLevel,
    format: row.format,
    edited: row.isEdited,
    deleted: row.isDeleted,
    editedAt: micros(row.lastEditedAt),
    editClockOffset: row.editClockOffset,
    deletedAt: micros(row.deletedAt),
    replyTo: row.replyToId,
    quote: row.quote,
    files: row.fileRefs?.map((id) => files.get(id) ?? { id }),
    forwarded: origin && {
      message: origin.originalMessageId,
      author: { id: origin.originalSenderId, name: origin.originalSenderName },
      ts: micros(origin.originalTimestamp),
      chat: origin.originalChatName,
      chatId: origin.originalChatId,
    },
    sticker: sticker && {
      pack: sticker.pk,
      id: sticker.sk,
      format: sticker.format,
      packJoinable: sticker.pi !== undefined,
    },
    call: callState(row),
    ...(system && {
      system,
      title: facts?.chatName,
      picture: pictureChange({ ...facts }),
      access: accessModeOf(facts),
      target: { id: facts?.participantDid ?? facts?.targetDid, name: facts?.participantName },
    }),
  }
}

/** The same event also makes somebody a co-author, or takes that back. */
const inviteLine = (row: TimelineRow): string =>
  systemLineSegments(row, row.senderName ?? '', translate)
    .map((segment) => (typeof segment === 'string' ? segment : segment.name))
    .join('')

/**
 * For a call message, a rejection outweighs an end, so a call with both `rejectedBy` and `endedTs`
 * is "declined". Only rows of the type "call_participation" report "entered" or "exited" instead.
 * `spot` is the part after the first "#": 'a#b' gives 'b', and an entry without "#" gives
 * undefined.
 */
function callState({ type, call }: TimelineRow): Frame | undefined {
  if (!call) return undefined
  const { cid, startedAt, participants, durationSec, leftSpots, spots } = call
  const participation = leftSpots ? 'exited' : 'entered'
  const ending = call.endedTs === undefined ? 'offered' : 'ended'
  const step = call.rejectedBy ? 'declined' : ending
  return {
    cid,
    startedAt,
    participants,
    duration: durationSec,
    event: type === 'call_participation' ? participation : step,
    spot: spots?.[0]?.split('#')[1],
  }
}

function fileState({
  chatId: _chat,
  createdAt,
  ...file
}: ViewValues['files']['files'][number]): Frame {
  // The engine learns a file's width when it makes the thumbnail. Covers have none of their own.
  const thumbId = file.width && !file.role ? thumbIdOf(file.id) : undefined
  // `thumbId` stands after the spread, so it is decided here alone. An unknown width, or 0, means
  // no thumbnail to ask for.
  return { ...file, ts: micros(createdAt), thumbId }
}

/**
 * The wire has room for one role. Being the creator comes first, otherwise the first of `roles` is
 * sent and the others are left out.
 */
const memberState = (member: MemberEntry): Frame => ({
  id: member.did,
  name: member.name,
  hotPublicKey: member.hotPublicKey,
  coldPublicKey: member.coldPublicKey,
  mailboxPublicKey: member.mailboxPublicKey,
  joinedAt: member.joinedAt,
  image: member.avatarImage,
  imageFile: member.avatarImageFile,
  role: member.isCreator ? 'creator' : member.roles?.[0],
  lang: member.language,
  invitedBy: member.inviterDid,
  leftAt: member.leftAt,
  leftReason: member.leftReason,
  removedBy: member.removedBy,
  canRemove: member.canRemove,
  muted: member.mutedUntil,
})

const formerState = (member: MemberEntry): Frame => ({ ...memberState(member), status: 'former' })
