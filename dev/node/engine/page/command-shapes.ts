/*
 * Converts commands on their way between a node and the engine. A caller passes the node's
 * parameters through `engineParams`, runs the command, then passes the value through `nodeResult`
 * or the refusal's code through `nodeCode`. Both tables of converters are partial: a command
 * without an entry keeps its parameters, and its value goes out as a shallow copy. The converters
 * read the current identity, the pools and the member names at the moment of the call and keep
 * nothing themselves.
 */
import { currentIdentity } from '@/account/current-user'
import { omitNullish } from '@/base/values'
import { chatState } from '@/chat/chat-state'
import type { CommandName, CommandParams, CommandValues } from '@/client/contract/types'
import { getPoolRouter } from '@/relay/router'
import { textOf, type Frame } from '../../frame'
import { fileSendParams } from './files'
import { didOf } from './view-states'

// Translates commands between the node's names and the engine's. What is not listed has the same
// names on both sides.

/** Fills in what the page leaves to the node: whose identity it is, and the pool. */
export const ENGINE_PARAMS: {
  /**
   * A converter may be asynchronous, because "file.send" has to fetch its attachments;
   * `engineParams` awaits both kinds. The chat converters spread `rest` first, so a computed
   * member wins over one of the same name sent by the node. For example, `title: 'Tea'` becomes
   * `name: 'Tea'`, and an empty `pool` becomes the slug of the user's first pool, or undefined if
   * there is none.
   */
  [Name in CommandName]?: (params: Frame) => Frame | Promise<Frame>
} = {
  'file.send': fileSendParams,
  'chat.create': ({ title, kind, encryption, invite, target, pool, ...rest }) => ({
    ...rest,
    name: title,
    type: kind,
    encryptionMode: encryption,
    inviteMode: invite,
    targetDid: target,
    poolSlug: textOf(pool) || getPoolRouter().getUserPools()[0]?.slug,
    creatorAvatarId: currentIdentity()?.id,
  }),
  'chat.join': ({ invite, ...rest }) => ({
    ...rest,
    link: invite,
    avatarId: currentIdentity()?.id,
  }),
}

/**
 * Without an id the name is not looked up. A name that the cache cannot give is left out rather
 * than sent as null.
 */
function authorIn(chatId: string, id: string | undefined): Frame {
  const name = id && chatState().membershipCache.resolveName(chatId, id)
  return omitNullish({ id: didOf(id), name })
}

/**
 * An undefined `messageId` vanishes when the result is written as JSON.
 */
const message = ({ messageId }: { messageId?: string }): Frame => ({ message: messageId })
/**
 * A chat goes out as an object with its id, while messages and files go out as bare ids.
 */
const chat = ({ chatId }: { chatId: string }): Frame => ({ chat: { id: chatId } })
const file = ({ fileId }: { fileId: string }): Frame => ({ file: fileId })

/**
 * Most converters pick members, and what they do not pick never reaches the node: "chat.create"
 * gives just the chat's id. "search.messages" keeps the other members and replaces the author of
 * each hit.
 */
export const NODE_RESULTS: { [Name in CommandName]?: (value: CommandValues[Name]) => Frame } = {
  send: message,
  'message.edit': message,
  'message.delete': message,
  'message.forward': message,
  'file.message': message,
  'reaction.add': ({ messageId, emoji }) => ({ message: messageId, emoji }),
  'reaction.remove': ({ messageId, emoji }) => ({ message: messageId, emoji }),
  'chat.create': chat,
  'chat.join': chat,
  'chat.read': ({ readAt }) => ({ read: readAt }),
  'chat.pin': ({ isPinned }) => ({ pinned: isPinned }),
  'chat.mute': ({ mutedUntil }) => ({ muted: mutedUntil }),
  'search.messages': ({ hits, ...rest }) => ({
    ...rest,
    // The page knows the members only of the chats that it has opened.
    hits: hits.map((hit) => ({ ...hit, author: authorIn(hit.chat, hit.author?.id) })),
  }),
  'file.send': ({ fileIds }) => ({ files: fileIds }),
  'file.info': file,
  'file.delete': file,
  'collection.write': ({ recordId }) => ({ record: recordId }),
  'collection.declare': ({ declarationId }) => ({ declaration: declarationId }),
  'account.import': ({ did, name, chats }) => ({ self: { id: did, name }, chats }),
}

/** The commands that the engine carries out for a node. */
export const ENGINE_COMMANDS = [
  'send',
  'message.edit',
  'message.delete',
  'message.forward',
  'reaction.add',
  'reaction.remove',
  'receipt.send',
  'activity.announce',
  'chat.read',
  'chat.pin',
  'chat.mute',
  'chat.meta',
  'chat.access',
  'chat.key.rotate',
  'chat.retention',
  'chat.leave',
  'chat.return',
  'chat.purge',
  'timeline.materialize',
  'chat.create',
  'chat.join',
  'invite.create',
  'invite.describe',
  'member.grant',
  'member.remove',
  'buddy.request',
  'block.add',
  'block.remove',
  'knock.send',
  'knock.accept',
  'knock.decline',
  'search.messages',
  'space.clear',
  'space.reclaim',
  'file.send',
  'file.message',
  'file.info',
  'file.delete',
  'file.download',
  'collection.declare',
  'collection.write',
  'pool.add',
  'pool.update',
  'pool.remove',
  'pool.key',
  'call.start',
  'call.accept',
  'call.decline',
  'call.leave',
  'call.mute',
  'profile.create',
  'profile.image',
  'profile.lang',
  'profile.name',
  'profile.key.rotate',
  'sync.set',
  'log.measure',
  'log.send',
  'account.export',
  'account.import',
] as const satisfies readonly CommandName[]

/** The node's parameters in the engine's form. The engine checks them itself. */
export const engineParams = async <Name extends CommandName>(name: Name, params: Frame) =>
  ((await ENGINE_PARAMS[name]?.(params)) ?? params) as CommandParams[Name]

/**
 * Spreading an undefined value gives an empty object, so the answer still has a `result` after it
 * is written as JSON.
 */
export const nodeResult = <Name extends CommandName>(name: Name, value: CommandValues[Name]) =>
  NODE_RESULTS[name]?.(value) ?? { ...value }

/** The node's code for one of the engine's refusals. */
export const nodeCode = (code: string): string =>
  code === 'bad-params' ? 'bad_request' : code.replaceAll('-', '_')
