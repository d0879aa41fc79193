import type { CommandBackends } from './backends/command-backends'
import type { LocalSources } from './deps'

/**
 * Dependencies of the in-page client. Commands and views whose dependency is omitted are refused.
 * Operations signal failure by throwing, and the error message is shown to the user.
 */
export interface LocalClientDeps extends LocalSources {
  /** A command whose backend is missing here is refused as "unsupported". */
  commands?: Partial<CommandBackends>
  /** Overrides the timeout of every command that has one. */
  deadlineMs?: number
}
