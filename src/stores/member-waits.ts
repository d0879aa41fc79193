import { watchUntil } from '@/client/contract/once'
import type { ContractClient, MemberEntry, MembersValue } from '@/client/contract/types'

type Client = Pick<ContractClient, 'watch'>

const MEMBER_WAIT_MS = 10_000

/**
 * Resolves with the member that `find` picks from the active and former members. Resolves with
 * undefined if the loaded member list has no such member, or on timeout.
 */
export async function waitForMember(
  client: Client,
  chatId: string,
  find: (members: MemberEntry[]) => MemberEntry | undefined,
  timeoutMs = MEMBER_WAIT_MS,
): Promise<MemberEntry | undefined> {
  const findIn = ({ active, former }: MembersValue) => find([...active, ...former])
  const isSettled = (members: MembersValue) => members.loaded || findIn(members) !== undefined
  const members = await watchUntil(client, 'members', { chat: chatId }, isSettled, timeoutMs)
  return members ? findIn(members) : undefined
}

/** Resolves with a chat's members once they are loaded, or with null on timeout. */
export const waitForMembersLoaded = (
  client: Client,
  chatId: string,
  timeoutMs = MEMBER_WAIT_MS,
): Promise<MembersValue | null> =>
  watchUntil(client, 'members', { chat: chatId }, ({ loaded }) => loaded, timeoutMs)

/** Resolves with true once the DID is an active member of the chat, or with false on timeout. */
export async function waitUntilSeated(
  client: Client,
  chatId: string,
  did: string | undefined,
  timeoutMs = MEMBER_WAIT_MS,
): Promise<boolean> {
  const isSeated = ({ active }: MembersValue) => active.some((member) => member.did === did)
  return (await watchUntil(client, 'members', { chat: chatId }, isSeated, timeoutMs)) !== null
}
