import type { CommandAnswer, CommandName, CommandParams, CommandValues } from '../contract/types'
import type { LocalClientDeps } from './deps'

export async function runCommand<Name extends CommandName>(
  _deps: LocalClientDeps,
  name: Name,
  _params: CommandParams[Name],
): Promise<CommandAnswer<CommandValues[Name]>> {
  return { ok: false, code: 'internal', message: `Неизвестная команда: ${name}` }
}
