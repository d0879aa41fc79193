import type { CommandName, JoinByAnnouncement, ViewName } from './types'

/** Maps every command to the name it is sent under to a local node. */
export const CONTRACT_COMMANDS: Readonly<{ [Name in CommandName]: Name }> = {
  send: 'send',
  'message.edit': 'message.edit',
  'message.delete': 'message.delete',
  'message.forward': 'message.forward',
  'reaction.add': 'reaction.add',
  'reaction.remove': 'reaction.remove',
  'receipt.send': 'receipt.send',
  'activity.announce': 'activity.announce',
  'chat.read': 'chat.read',
  'chat.pin': 'chat.pin',
  'chat.mute': 'chat.mute',
  'chat.meta': 'chat.meta',
  'chat.access': 'chat.access',
  'chat.key.rotate': 'chat.key.rotate',
  'chat.retention': 'chat.retention',
  'chat.leave': 'chat.leave',
  'chat.return': 'chat.return',
  'chat.purge': 'chat.purge',
  'timeline.materialize': 'timeline.materialize',
  'history.fetch': 'history.fetch',
  'chat.create': 'chat.create',
  'chat.join': 'chat.join',
  'invite.create': 'invite.create',
  'invite.describe': 'invite.describe',
  'member.grant': 'member.grant',
  'member.remove': 'member.remove',
  'keeper.invite': 'keeper.invite',
  'buddy.request': 'buddy.request',
  'block.add': 'block.add',
  'block.remove': 'block.remove',
  'knock.send': 'knock.send',
  'knock.accept': 'knock.accept',
  'knock.decline': 'knock.decline',
  'search.messages': 'search.messages',
  'space.clear': 'space.clear',
  'space.reclaim': 'space.reclaim',
  'file.send': 'file.send',
  'file.message': 'file.message',
  'file.info': 'file.info',
  'file.delete': 'file.delete',
  'file.download': 'file.download',
  'file.sendInPlace': 'file.sendInPlace',
  'file.hashAt': 'file.hashAt',
  'media.describeAt': 'media.describeAt',
  'file.open': 'file.open',
  'upload.begin': 'upload.begin',
  'autodownload.set': 'autodownload.set',
  'device.front': 'device.front',
  'guard.background': 'guard.background',
  'folder.link': 'folder.link',
  'folder.update': 'folder.update',
  'folder.unlink': 'folder.unlink',
  'folder.run': 'folder.run',
  'queue.start': 'queue.start',
  'queue.next': 'queue.next',
  'queue.at': 'queue.at',
  'queue.mode': 'queue.mode',
  'queue.stop': 'queue.stop',
  'collection.declare': 'collection.declare',
  'collection.write': 'collection.write',
  'pool.add': 'pool.add',
  'pool.update': 'pool.update',
  'pool.remove': 'pool.remove',
  'pool.key': 'pool.key',
  'call.start': 'call.start',
  'call.accept': 'call.accept',
  'call.decline': 'call.decline',
  'call.leave': 'call.leave',
  'call.mute': 'call.mute',
  'profile.create': 'profile.create',
  'profile.image': 'profile.image',
  'profile.lang': 'profile.lang',
  'profile.name': 'profile.name',
  'profile.key.rotate': 'profile.key.rotate',
  'sync.set': 'sync.set',
  'account.export': 'account.export',
  'account.import': 'account.import',
  'log.note': 'log.note',
  'log.measure': 'log.measure',
  'log.send': 'log.send',
}

/** Whether each view is specific to a chat and therefore requires a chat id. */
export const VIEW_NEEDS_CHAT: Readonly<Record<ViewName, boolean>> = {
  chats: false,
  timeline: true,
  members: true,
  periods: true,
  files: true,
  sending: true,
  reactions: true,
  receipts: true,
  presence: true,
  collections: true,
  collection: true,
  playlists: false,
  profile: false,
  connection: false,
  diagnostics: false,
  route: true,
  pools: false,
  call: true,
  knocks: false,
  space: false,
  blocked: false,
  activity: true,
  folders: false,
  keepers: false,
  downloads: false,
  queue: false,
}

// The cast is safe: VIEW_NEEDS_CHAT has exactly one key per view.
export const CONTRACT_VIEWS = Object.keys(VIEW_NEEDS_CHAT) as readonly ViewName[]

/** Optional command parameters that the in-page client supports but other clients may not. */
export const COMMAND_OPTIONS: ReadonlyMap<CommandName, readonly string[]> = new Map([
  ['invite.create', ['personalFor', 'personalName', 'password', 'expiresInHours', 'poolHints']],
  ['chat.join', ['password']],
  ['block.add', ['did']],
])

// Command timeouts, in milliseconds.
export const DEFAULT_COMMAND_DEADLINE_MS = 10_000
export const SEARCH_DEADLINE_MS = 65_000
/** Timeout for slow commands. */
export const LONG_COMMAND_DEADLINE_MS = 60_000

/**
 * Commands that can take over ten seconds, for instance while others download files from this device. After an
 * early timeout the user would repeat what is still being done, and so create a second chat or message.
 */
const LONG_COMMANDS: ReadonlySet<CommandName> = new Set([
  'message.edit',
  'message.delete',
  'message.forward',
  'reaction.add',
  'reaction.remove',
  'chat.pin',
  'chat.mute',
  'chat.meta',
  'chat.access',
  'chat.key.rotate',
  // A new rule waits for the end of what the old one erases.
  'chat.retention',
  'chat.leave',
  'chat.return',
  'chat.purge',
  'chat.create',
  'chat.join',
  'invite.create',
  'invite.describe',
  'member.grant',
  'member.remove',
  'block.add',
  'block.remove',
  // The files of a share that has started the app wait until the services are up.
  'file.send',
  'file.info',
  'file.delete',
  'collection.declare',
  'collection.write',
  'knock.accept',
  // Waits for other devices to tell what they hold.
  'space.reclaim',
  'space.clear',
])

/**
 * Returns the timeout that every client applies to this command, or undefined if it has no special
 * one.
 */
export function commandDeadline(name: CommandName): number | undefined {
  if (name === 'search.messages') return SEARCH_DEADLINE_MS
  return LONG_COMMANDS.has(name) ? LONG_COMMAND_DEADLINE_MS : undefined
}

/**
 * Commands that may run twice: they only ask, remove something or set it to a value, and joining again changes nothing
 * for a member. If a local node restarts before it has answered one, it gets the command again, because it may not have
 * run it. At worst, a change is listed twice in the timeline.
 */
export const REPEATABLE_COMMANDS: ReadonlySet<CommandName> = new Set([
  'message.edit',
  'message.delete',
  'reaction.add',
  'reaction.remove',
  'receipt.send',
  'chat.read',
  'chat.pin',
  'chat.mute',
  'chat.meta',
  'chat.access',
  'chat.retention',
  'chat.leave',
  'chat.join',
  'invite.describe',
  'member.grant',
  'member.remove',
  'block.add',
  'block.remove',
  'knock.decline',
  'search.messages',
  'file.info',
  'file.delete',
  'file.download',
  'file.open',
  'autodownload.set',
  'guard.background',
  'folder.update',
  'collection.declare',
  'collection.write',
  'pool.update',
  'pool.remove',
  'pool.key',
  'profile.image',
  'profile.lang',
  'profile.name',
  'sync.set',
])

/** Whether "chat.join" parameters refer to an announcement message instead of an invite link. */
export const isJoinByAnnouncement = (params: object): params is JoinByAnnouncement =>
  'from' in params && params.from !== undefined
