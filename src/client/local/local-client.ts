/*
 * Joins the two halves of the contract over one set of dependencies: views are inherited from
 * `LocalViews`, and commands are passed to `runCommand`. Questions about support go to the shared
 * `localCapabilities`, so the answers do not depend on the instance's dependencies.
 */
import type {
  CommandAnswer,
  CommandName,
  CommandParams,
  CommandValues,
  ContractClient,
} from '../contract/types'
import { localCapabilities } from './capabilities'
import { runCommand } from './commands'
import type { LocalClientDeps } from './local-client-deps'
import { LocalViews } from './local-views'

/** Implements the client contract inside the page, on top of the page's own services. */
export class LocalClient extends LocalViews implements ContractClient {
  readonly contract = 'kiv-client/1'
  readonly supports = localCapabilities.supports
  readonly supportsViewOption = localCapabilities.supportsViewOption
  readonly supportsOption = localCapabilities.supportsOption
  readonly onAnnounced = localCapabilities.onAnnounced

  /**
   * Redeclared to widen the type: the base class sees only the data sources, while commands also
   * need `commands` and `deadlineMs`.
   */
  constructor(protected override readonly deps: LocalClientDeps) {
    super(deps)
  }

  command<Name extends CommandName>(
    name: Name,
    params: CommandParams[Name],
  ): Promise<CommandAnswer<CommandValues[Name]>> {
    return runCommand(this.deps, name, params)
  }
}
