import type { ChatRoster } from '../rosters/roster'

/**
 * Returns the own identity that speaks in a chat: the first one with a seat there. Pass the current
 * one first: it speaks wherever it can, and otherwise the members must not learn that both belong to
 * one person.
 */
export const findSeatedIdentity = <Identity extends { did: string }>(
  roster: Pick<ChatRoster, 'isActive'> | undefined,
  own: readonly Identity[],
): Identity | undefined => own.find(({ did }) => roster?.isActive(did) === true)
