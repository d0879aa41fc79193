import type {
  CommandAnswer,
  CommandName,
  CommandParams,
  CommandValues,
  NodeClient,
} from '@/client/contract/types'

/**
 * Runs a command in a local node. Resolves with undefined if the node restarts before it has answered. Whether the
 * command was run is then unknown.
 */
export const answerUnlessLost = <Name extends CommandName>(
  node: NodeClient,
  name: Name,
  params: CommandParams[Name],
): Promise<CommandAnswer<CommandValues[Name]> | undefined> =>
  new Promise((resolve, reject) => {
    const onAnswerLost = (): void => resolve(undefined)
    node.command(name, params, { onAnswerLost }).then(resolve, reject)
  })
