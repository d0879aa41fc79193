import type {
  CommandAnswer,
  CommandParams,
  CommandValues,
  ContractClient,
} from '@/client/contract/types'
import { keepPageNote, takePageNote } from '@/platform/tabs/page-notes'
import { fieldsOf } from '@/protocol/encoding'
import {
  localStorageKeys,
  readLocalStorage,
  readLocalStorageJson,
  writeLocalStorage,
} from '@/platform/local-storage'
import { waitForMembersLoaded } from '../member-waits'

// The engine takes a moment to store what a command sets, and a second or more while the page is still
// starting. A local node that is away learns of it only when it is back. If the user closed the page before
// that, the choice would be lost.

/** The commands that are kept. Repeating one changes nothing. */
const KEPT = [
  'chat.pin',
  'chat.mute',
  'collection.write',
  'reaction.add',
  'reaction.remove',
  'message.delete',
] as const
type KeptCommand = (typeof KEPT)[number]

const PREFIX = 'kiv-unfinished:'

/**
 * Runs a command. The next page runs it again if this one is closed before the answer. Of several
 * commands for the same `target`, only the last is kept.
 */
export async function commandUntilDone<Name extends KeptCommand>(
  contract: Pick<ContractClient, 'command'>,
  name: Name,
  params: CommandParams[Name],
  target = `${name}:${params.chat}`,
): Promise<CommandAnswer<CommandValues[Name]>> {
  const [key, text] = [PREFIX + target, JSON.stringify({ name, params })]
  writeLocalStorage(key, text)
  const answer = await contract.command(name, params)
  // The user may have chosen something else meanwhile.
  if (readLocalStorage(key) === text) writeLocalStorage(key, undefined)
  return answer
}

/** Runs the commands that an earlier page has left unfinished. */
export function finishCommands(contract: Pick<ContractClient, 'command'>): void {
  for (const key of localStorageKeys(PREFIX)) {
    const { name: kept, params } = fieldsOf(readLocalStorageJson(key))
    const name = KEPT.find((each) => each === kept)
    writeLocalStorage(key, undefined)
    // The cast is safe: the client validates the parameters of each command.
    if (name) void commandUntilDone(contract, name, params as never, key.slice(PREFIX.length))
  }
}

interface Removal {
  chat: string
  did: string
  /** When the member had joined, in milliseconds. */
  joinedAt: number
}

const REMOVAL_PREFIX = 'kiv-unfinished-removal:'

/** Removes a member. The next page does it if this one is closed before the answer. */
export async function removeMemberUntilDone(
  contract: Pick<ContractClient, 'command'>,
  removal: Removal,
): Promise<CommandAnswer<CommandValues['member.remove']>> {
  const { chat, did } = removal
  const forget = keepPageNote(`${REMOVAL_PREFIX}${chat} ${did}`, removal)
  const answer = await contract.command('member.remove', { chat, did })
  forget()
  return answer
}

/** Removes the members whom closed pages were removing, except those who have come back since. */
export const finishRemovals = (contract: Pick<ContractClient, 'command' | 'watch'>) =>
  Promise.all(localStorageKeys(REMOVAL_PREFIX).map((key) => finishRemoval(contract, key)))

async function finishRemoval(
  contract: Pick<ContractClient, 'command' | 'watch'>,
  key: string,
): Promise<void> {
  // The cast is safe: only `removeMemberUntilDone` writes these notes.
  const removal = readLocalStorageJson(key) as Removal | null
  const members = removal && (await waitForMembersLoaded(contract, removal.chat))
  if (!members || !(await takePageNote(key))) return
  const { did, joinedAt } = removal
  if (members.active.some((member) => member.did === did && Number(member.joinedAt) === joinedAt))
    await removeMemberUntilDone(contract, removal)
}
