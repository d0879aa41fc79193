import type { Commands } from './commands'
import type { Views } from './views'

export type * from './commands'
export type * from './views'

/** The messaging API used by all screens. Implemented by the in-page engine and by a local node. */
export interface ContractClient {
  readonly contract: 'kiv-client/1'
  /** Runs a command. Never rejects: a failure resolves to a `Refusal`. */
  command<Name extends CommandName>(
    name: Name,
    params: CommandParams[Name],
    options?: CommandOptions,
  ): Promise<CommandAnswer<CommandValues[Name]>>
  /**
   * Calls `onValue` with the full value of a view, initially and after every change. The first call
   * may be synchronous. Throws if the view is unavailable or a parameter is invalid.
   */
  watch<Name extends ViewName>(
    view: Name,
    params: ViewParams[Name],
    onValue: (value: ViewValues[Name]) => void,
    options?: WatchOptions,
  ): StopWatch
  /**
   * Whether the client serves this view or runs this command. Everything counts as supported until a
   * local node has announced what it offers.
   */
  supports(name: ViewName | CommandName): boolean
  supportsViewOption(view: ViewName, option: string): boolean
  supportsOption(command: CommandName, option: string): boolean
  /**
   * Calls the listener once it is known what the client supports, immediately if it already is, and
   * again whenever a local node announces itself anew: an updated one can offer more.
   */
  onAnnounced(listener: () => void): StopWatch
}

/** The client for a local node. */
export interface NodeClient extends ContractClient {
  command<Name extends CommandName>(
    name: Name,
    params: CommandParams[Name],
    options?: NodeCommandOptions,
  ): Promise<CommandAnswer<CommandValues[Name]>>
  /** Calls the listener every time the connection to the node is reopened. */
  onReopen(listener: () => void): StopWatch
  close(): void
  checkLink(withinMs?: number): Promise<'alive' | 'dead' | 'unknown'>
}

export type StopWatch = () => void

export interface ContractOptions {
  /** "auto" if the request was not triggered by a user action. */
  origin?: 'user' | 'auto'
}

export interface CommandOptions extends ContractOptions {
  /**
   * If this is aborted while the command waits for a local node, the command is refused as "cancelled". One
   * that is running goes on.
   */
  signal?: AbortSignal | undefined
}

export interface NodeCommandOptions extends CommandOptions {
  /**
   * Called when the node is connected again and the answer was lost with the earlier connection. The
   * node may have run the command, which ends as "timeout" when its time is up. Repeatable commands are sent again
   * instead.
   */
  onAnswerLost?: (() => void) | undefined
}

export interface WatchOptions extends ContractOptions {
  /** Names the watch. Starting another watch with the same name stops this one. */
  as?: string
}

export type RefusalCode =
  | 'unsupported'
  | 'bad-params'
  | 'bad-image'
  | 'bad-file'
  | 'bad-password'
  | 'password-required'
  | 'not-found'
  | 'not-left'
  | 'key-rotated'
  | 'denied'
  | 'not-ready'
  // The key of the person to invite is in no contact and no shared chat.
  | 'unknown-recipient'
  | 'invite-foreign'
  | 'invite-expired'
  | 'pool-slug-taken'
  | 'rule-conflict'
  // The relay's own codes, for a knock it did not take.
  | 'knock_disabled'
  | 'knock_rate_limited'
  | 'knock_underpaid'
  | 'identity-present'
  | 'storage-full'
  | 'keys-locked'
  // Another device of the user has changed the hot key, and has yet to pass it on.
  | 'hot_key_pending'
  // The lobby that gives out history bots.
  | 'lobby-unavailable'
  | 'lobby-silent'
  | 'timeout'
  | 'internal'
  // The remaining codes are returned only by a local node.
  | 'chat-left'
  | 'no-profile'
  | 'not-keeper'
  | 'no-management-chat'
  | 'no-access'
  | 'too-large'
  | 'sealed'
  | 'cancelled'

export interface Refusal {
  ok: false
  code: RefusalCode
  message: string
  /** With code "identity-present": the identity that already exists on the device. */
  present?: { id: string; name: string }
}

export type CommandAnswer<Value = unknown> = { ok: true; value: Value } | Refusal

/** Allows optional properties to be explicitly set to undefined. */
type AllowUndefined<Members> = {
  [Name in keyof Members]: undefined extends Members[Name]
    ? Members[Name] | undefined
    : Members[Name]
}

export type CommandName = keyof Commands
export type CommandParams = { [Name in CommandName]: AllowUndefined<Commands[Name][0]> }
export type CommandValues = { [Name in CommandName]: Commands[Name][1] }

export type ViewName = keyof Views
export type ViewParams = { [Name in ViewName]: AllowUndefined<Views[Name][0]> }
export type ViewValues = { [Name in ViewName]: Views[Name][1] }
