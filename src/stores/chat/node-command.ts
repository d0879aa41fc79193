import type {
  CommandAnswer,
  CommandName,
  CommandParams,
  CommandValues,
  CommandOptions,
  NodeClient,
} from '@/client/contract/types'

/** How long a node that is back may still work on what it took before its restart. */
export const LATE_WORK_MS = 2000

/**
 * Runs a command in a local node. Resolves with undefined if the node restarts before it has answered. Whether the
 * command was run is then unknown.
 */
export const answerUnlessLost = <Name extends CommandName>(
  node: NodeClient,
  name: Name,
  params: CommandParams[Name],
  options?: CommandOptions,
): Promise<CommandAnswer<CommandValues[Name]> | undefined> =>
  new Promise((resolve, reject) => {
    const onAnswerLost = (): void => resolve(undefined)
    node.command(name, params, { ...options, onAnswerLost }).then(resolve, reject)
  })
