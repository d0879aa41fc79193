import type {
  CommandAnswer,
  CommandParams,
  CommandValues,
  ContractClient,
} from '@/client/contract/types'
import { isRecord } from '@/protocol/encoding'
import {
  localStorageKeys,
  readLocalStorage,
  readLocalStorageJson,
  writeLocalStorage,
} from '@/platform/local-storage'

// The engine takes a moment to store what a command sets, and a second or more while the page is still
// starting. If the user closed the page before that, the choice would be lost.

/** The commands that are kept. Repeating one changes nothing. */
const KEPT = ['chat.pin', 'chat.mute'] as const
type KeptCommand = (typeof KEPT)[number]

const prefixOf = (name: KeptCommand): string => `kiv-unfinished:${name}:`

/** Runs a command. The next page runs it again if this one is closed before the answer. */
export async function commandUntilDone<Name extends KeptCommand>(
  contract: Pick<ContractClient, 'command'>,
  name: Name,
  params: CommandParams[Name],
): Promise<CommandAnswer<CommandValues[Name]>> {
  const [key, text] = [prefixOf(name) + params.chat, JSON.stringify(params)]
  writeLocalStorage(key, text)
  const answer = await contract.command(name, params)
  // The user may have chosen something else meanwhile.
  if (readLocalStorage(key) === text) writeLocalStorage(key, undefined)
  return answer
}

/** Runs the commands that an earlier page has left unfinished. */
export function finishCommands(contract: Pick<ContractClient, 'command'>): void {
  for (const name of KEPT)
    for (const key of localStorageKeys(prefixOf(name))) {
      const params = readLocalStorageJson(key)
      writeLocalStorage(key, undefined)
      // The cast is safe: the client validates the parameters of each command.
      if (isRecord(params)) void commandUntilDone(contract, name, params as never)
    }
}
