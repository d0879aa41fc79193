/*
 * Converts the loosely typed record that a node returns for a command into the value that the
 * contract declares for that command. The work is done by a table with one reader per command
 * name: the caller picks the reader by name and passes it the whole result. Readers that several
 * commands share stand above the table, and the longer ones for search and media below it. They
 * rename the node's fields to the contract's names, put scalar values through reader helpers or
 * exact comparisons, and leave optional fields out when there is nothing to report. They share no
 * state, so the order of calls does not matter.
 */
import { asFiniteNumber, asNonEmptyString, omitNullish } from '@/base/values'
import { fieldsOf, recordsIn } from '@/protocol/encoding'
import { readFileInfo } from '@/protocol/events/file-info'
import type { CommandName, CommandValues, EmptyObject, ProfileSelf } from '../../contract/types'
import {
  givenTextDate,
  ifTrue,
  type NodeRecord,
  numberOf,
  numbersOf,
  oneOf,
  positiveNumber,
  textOf,
  textsOf,
} from '../readers'
import { nodeProfileValue } from '../views/account'

/**
 * Ignores the result, so whatever the node returns with such a command goes no further. Builds a
 * new object on each call, so two callers cannot end up sharing one.
 */
const none = (): EmptyObject => ({})
/**
 * The node calls the id `message`, the contract `messageId`. Sending, editing, deleting and
 * forwarding all answer in this form, as does 'file.message', so a change here reaches all of
 * them.
 */
const messageIdOf = ({ message }: NodeRecord) => ({ messageId: textOf(message) })
const reactionOf = ({ message, emoji }: NodeRecord) => ({
  messageId: textOf(message),
  emoji: textOf(emoji),
})
/**
 * Here the node's `file` is the id of a file. The readers of 'file.download', 'account.export' and
 * 'log.send' keep the name `file` for their value, so they cannot use this one.
 */
const fileIdOf = ({ file }: NodeRecord) => ({ fileId: textOf(file) })
/**
 * For commands that answer with the chat as a nested record: { chat: { id: 'a' } } becomes {
 * chatId: 'a' }. Compare `chatOf`, where `chat` is itself the text; swapping the two would look
 * for the id in the wrong place.
 */
const chatIdOf = ({ chat }: NodeRecord) => ({ chatId: textOf(fieldsOf(chat).id) })
const chatOf = ({ chat }: NodeRecord) => ({ chat: textOf(chat) })
const poolOf = ({ pool }: NodeRecord) => ({ pool: textOf(pool) })
/**
 * Keeps the nesting but copies only the id; the other fields of the node's link are dropped.
 */
const linkOf = ({ link }: NodeRecord) => ({ link: { id: textOf(fieldsOf(link).id) } })
/**
 * Also spread into the value of 'upload.begin', next to the upload's id, so a field added here
 * shows up there too. The expiry stays text and is not parsed into a date.
 */
const ticketOf = ({ url, token, expiresAt }: NodeRecord) => ({
  url: textOf(url),
  token: textOf(token),
  expiresAt: textOf(expiresAt),
})
/** Callers treat a missing profile as "not there yet". */
const selfOf = (result: NodeRecord) => ({ self: nodeProfileValue(result).self as ProfileSelf })

/** Turns the node's result of a command into the command's value. */
export const commandValue: {
  /**
   * The mapped type asks for one reader per command name, so a command added to the contract does
   * not compile until it has an entry here. Doubtful input settles on a fixed value: flags
   * compared with `=== true` turn 1, 'true' or a missing field into false, an `invite` other than
   * 'closed' reads as 'open', and a guard mode outside the two listed becomes 'off'.
   */
  readonly [Name in CommandName]: (result: NodeRecord) => CommandValues[Name]
} = {
  send: messageIdOf,
  'message.edit': messageIdOf,
  'message.delete': messageIdOf,
  'message.forward': messageIdOf,
  'reaction.add': reactionOf,
  'reaction.remove': reactionOf,
  'receipt.send': ({ messages }) => ({ messages: numberOf(messages) }),
  'activity.announce': ({ kind, on }) => ({ kind: textOf(kind), on: on === true }),

  'chat.read': ({ read }) => ({ readAt: numberOf(read) }),
  'chat.pin': ({ pinned }) => ({ isPinned: pinned === true }),
  'chat.mute': ({ muted }) => ({ mutedUntil: numberOf(muted) }),
  'chat.meta': none,
  'chat.access': ({ invite }) => ({ invite: invite === 'closed' ? 'closed' : 'open' }),
  'chat.key.rotate': ({ version }) => ({ version: numberOf(version) }),
  'chat.retention': ({ forever, days, horizonDays }) =>
    omitNullish({
      forever: ifTrue(forever),
      days: positiveNumber(days),
      horizonDays: positiveNumber(horizonDays),
    }),
  'chat.leave': none,
  'chat.return': none,
  'chat.purge': none,
  'timeline.materialize': ({ rows }) => ({ rows: numberOf(rows) }),
  'history.fetch': ({ asked }) => ({ asked: asked === true }),

  'chat.create': chatIdOf,
  'chat.join': chatIdOf,
  'invite.create': ({ url }) => ({ url: textOf(url) }),
  'invite.describe': (result) => ({
    personal: result.personal === true,
    needsPassword: result.needsPassword === true,
    carriesKeys: result.carriesKeys === true,
    ...omitNullish({
      chatId: asNonEmptyString(result.chatId),
      chatName: asNonEmptyString(result.chatName),
      inviterDid: asNonEmptyString(result.inviterDid),
      chatType: oneOf(['direct', 'group', 'channel'], result.chatType),
      encryptionMode: oneOf(['none', 'basic', 'enhanced'], result.encryptionMode),
      expiresAt: givenTextDate(result.expiresAt),
    }),
  }),
  'member.grant': ({ chat, did, role }) => ({
    chat: textOf(chat),
    did: textOf(did),
    role: textOf(role),
  }),
  'member.remove': ({ chat, did }) => ({ chat: textOf(chat), did: textOf(did) }),
  'keeper.invite': none,
  'buddy.request': chatOf,
  'block.add': none,
  'block.remove': none,
  'knock.send': chatOf,
  'knock.accept': chatOf,
  'knock.decline': none,

  'search.messages': searchResultOf,
  'space.clear': ({ freedBytes }) => ({ freedBytes: numberOf(freedBytes) }),
  'space.reclaim': ({ freedBytes, shortBytes }) => ({
    freedBytes: numberOf(freedBytes),
    shortBytes: numberOf(shortBytes),
  }),

  'file.send': ({ files }) => ({ fileIds: textsOf(files) }),
  'file.message': messageIdOf,
  'file.info': fileIdOf,
  'file.delete': fileIdOf,
  'file.download': ({ file, stalled }) =>
    omitNullish({ file: asNonEmptyString(file), stalled: asNonEmptyString(stalled) }),
  'file.sendInPlace': fileIdOf,
  'file.hashAt': ({ hash }) => ({ hash: textOf(hash) }),
  'media.describeAt': mediaDescriptionOf,
  'file.open': ticketOf,
  'upload.begin': (result) => ({ id: textOf(result.id), ...ticketOf(result) }),

  'autodownload.set': none,
  'device.front': none,
  'guard.background': ({ mode }) => ({ mode: oneOf(['temporary', 'permanent'], mode) ?? 'off' }),
  'folder.link': linkOf,
  'folder.update': linkOf,
  'folder.unlink': none,
  'folder.run': none,
  'queue.start': none,
  'queue.next': none,
  'queue.at': none,
  'queue.mode': none,
  'queue.stop': none,

  'collection.declare': ({ declaration }) => ({ declarationId: textOf(declaration) }),
  'collection.write': ({ record }) => ({ recordId: textOf(record) }),
  'pool.add': poolOf,
  'pool.update': poolOf,
  'pool.remove': poolOf,
  'pool.key': ({ key }) => ({ key: textOf(key) }),

  'call.start': none,
  'call.accept': none,
  'call.decline': none,
  'call.leave': none,
  'call.mute': none,

  'profile.create': selfOf,
  'profile.image': selfOf,
  'profile.lang': selfOf,
  'profile.name': selfOf,
  'profile.key.rotate': ({ published, refused }) => ({
    published: textsOf(published),
    refused: recordsIn(refused).map(({ chat, reason }) => ({
      chat: textOf(chat),
      reason: textOf(reason),
    })),
  }),
  'sync.set': ({ on }) => ({ on: on === true }),
  'account.export': ({ file }) => ({ file: textOf(file) }),
  'account.import': ({ self, chats }) => ({
    did: textOf(fieldsOf(self).id),
    name: textOf(fieldsOf(self).name),
    chats: numberOf(chats),
  }),
  'log.note': none,
  'log.measure': ({ bytes, lines, limit, since }) => ({
    bytes: numberOf(bytes),
    lines: numberOf(lines),
    limit: numberOf(limit),
    since: numberOf(since),
  }),
  'log.send': ({ file, bytes, lines, name }) => ({
    file: textOf(file),
    bytes: numberOf(bytes),
    lines: numberOf(lines),
    name: textOf(name),
  }),
}

/**
 * Has to stay a function declaration: the table above refers to it while the module loads, and a
 * `const` down here would not be initialized by then.
 */
function searchResultOf(result: NodeRecord): CommandValues['search.messages'] {
  // Goes through entries to check the counts while keeping the chat ids as keys: { a: 2, b: 5 }
  // becomes [['a', 2], ['b', 5]] and is put together again below.
  const perChat = Object.entries(fieldsOf(result.perChat)).map(([chat, count]) => [
    chat,
    numberOf(count),
  ])
  return {
    total: numberOf(result.total),
    truncated: result.truncated === true,
    perChat: Object.fromEntries(perChat) as Record<string, number>, // fromEntries loses the types
    hits: recordsIn(result.hits).map((hit) => {
      // The author counts only if it has an id. A name that comes without one is dropped together
      // with the whole `author` field.
      const author = fieldsOf(hit.author)
      return {
        chat: textOf(hit.chat),
        message: textOf(hit.message),
        ts: numberOf(hit.ts),
        snippet: textOf(hit.snippet),
        hits: (Array.isArray(hit.hits) ? hit.hits : []).map((range): [number, number] => {
          // A range is a start and a length. The defaults fill in for missing numbers, so [7]
          // gives [7, 0] and an empty list [0, 0], while numbers after the second are ignored. A
          // malformed range thus keeps its place in the list.
          const [start = 0, length = 0] = numbersOf(range)
          return [start, length]
        }),
        ...omitNullish({
          chatName: asNonEmptyString(hit.chatName),
          author: asNonEmptyString(author.id)
            ? { id: textOf(author.id), ...omitNullish({ name: asNonEmptyString(author.name) }) }
            : undefined,
          clippedStart: ifTrue(hit.clippedStart),
          clippedEnd: ifTrue(hit.clippedEnd),
        }),
      }
    }),
  }
}

/**
 * Name, type and size are present in each description, while the rest appears only if the node
 * knows it. `duration` is passed on as `durationMs` without conversion, so the node's number is
 * taken as milliseconds already.
 */
function mediaDescriptionOf(result: NodeRecord): CommandValues['media.describeAt'] {
  // Elements that are not objects go before the length is checked below. For [null, 5] nothing
  // remains, so `tracks` is left out instead of being an empty list.
  const tracks = (Array.isArray(result.tracks) ? result.tracks : []).filter(
    (track) => typeof track === 'object' && track !== null,
  )
  return {
    name: textOf(result.name),
    mime: textOf(result.mime),
    size: numberOf(result.size),
    ...omitNullish({
      info: readFileInfo(result.info),
      cover: asNonEmptyString(result.cover),
      width: asFiniteNumber(result.width),
      height: asFiniteNumber(result.height),
      durationMs: asFiniteNumber(result.duration),
      tracks: tracks.length ? recordsIn(tracks).map(trackOf) : undefined,
    }),
  }
}

/**
 * `default` is a reserved word and needs another name as a variable. A kind outside the three
 * listed becomes 'other', so the track is kept. Being a `const` is fine here, since it is first
 * read when a media description is converted, after the module has loaded.
 */
const trackOf = ({
  number,
  kind,
  name,
  language,
  codec,
  default: isDefault,
  forced,
}: NodeRecord) => ({
  number: numberOf(number),
  kind: oneOf(['video', 'audio', 'subtitle'], kind) ?? 'other',
  ...omitNullish({
    name: asNonEmptyString(name),
    language: asNonEmptyString(language),
    codec: asNonEmptyString(codec),
    default: ifTrue(isDefault),
    forced: ifTrue(forced),
  }),
})
