import type { ChatRoster } from '../rosters/roster'

/**
 * Returns the id of the own identity that speaks in a chat: the current one, unless only another one
 * has a seat there. The members must not learn that both belong to one person. Undefined if none has a
 * seat. `own` maps the ids of all own identities to their DIDs.
 */
export const findSeatedIdentity = (
  roster: Pick<ChatRoster, 'isActive'> | undefined,
  current: string,
  own: ReadonlyMap<string, string>,
): string | undefined =>
  [current, ...own.keys()].find((id) => roster?.isActive(own.get(id) ?? '') === true)
