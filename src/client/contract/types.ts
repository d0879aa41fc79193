import type { Commands } from './commands'
import type { Views } from './views'

export type * from './commands'
export type * from './views'

/** How every screen reaches messaging, whoever answers: this page or a local node. */
export interface ContractClient {
  readonly contract: 'kiv-client/1'
  /** Never rejects: a refusal is an answer too. */
  command<Name extends CommandName>(
    name: Name,
    params: CommandParams[Name],
    options?: ContractOptions,
  ): Promise<CommandAnswer<CommandValues[Name]>>
  /**
   * Delivers the whole value of a view, now and after each change, some already before this returns.
   * Throws when the view has no source here, or a parameter is wrong.
   */
  watch<Name extends ViewName>(
    view: Name,
    params: ViewParams[Name],
    onValue: (value: ViewValues[Name]) => void,
    options?: WatchOptions,
  ): StopWatch
  supports(view: ViewName): boolean
  supportsViewOption(view: ViewName, option: string): boolean
  supportsOption(command: CommandName, option: string): boolean
}

/** The client of a local node, which says at its first contact what it can do. */
export interface NodeClient extends ContractClient {
  supportsCommand(name: CommandName): boolean
  /** Calls back once, at once when the node has already said what it can do. */
  onAnnounced(listener: () => void): StopWatch
  whenAnnounced(withinMs?: number): Promise<boolean>
  /** Hears of every new connection to the node. */
  onReopen(listener: () => void): StopWatch
  close(): void
  checkLink(withinMs?: number): Promise<'alive' | 'dead' | 'unknown'>
}

export type StopWatch = () => void

export interface ContractOptions {
  /** "auto" when no person asked for it. */
  origin?: 'user' | 'auto'
}

export interface WatchOptions extends ContractOptions {
  /** A new watch of the same name takes the place of this one. */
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
  | 'invite-foreign'
  | 'invite-expired'
  | 'rule-conflict'
  | 'identity-present'
  | 'timeout'
  | 'internal'
  // Only a node says these.
  | 'chat-left'
  | 'no-profile'
  | 'not-keeper'
  | 'no-management-chat'
  | 'no-access'
  | 'too-large'
  | 'sealed'

export interface Refusal {
  ok: false
  code: RefusalCode
  message: string
  /** With "identity-present": who lives on the device already. */
  present?: { id: string; name: string }
}

export type CommandAnswer<Value = unknown> = { ok: true; value: Value } | Refusal

/** Optional members may also be there without a value. */
type Open<Members> = {
  [Name in keyof Members]: undefined extends Members[Name]
    ? Members[Name] | undefined
    : Members[Name]
}

export type CommandName = keyof Commands
export type CommandParams = { [Name in CommandName]: Open<Commands[Name][0]> }
export type CommandValues = { [Name in CommandName]: Commands[Name][1] }

export type ViewName = keyof Views
export type ViewParams = { [Name in ViewName]: Open<Views[Name][0]> }
export type ViewValues = { [Name in ViewName]: Views[Name][1] }
