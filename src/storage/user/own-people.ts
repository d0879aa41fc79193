import type { AvatarRow } from '../schema'
import type { ChatTables } from '../db/tables'
import { untilTablesChange } from '../db/watch-table'

/** The own identities by id: rows written on this device name their sender so. */
export type OwnPeople = ReadonlyMap<string, Readonly<AvatarRow>>

export const readOwnPeople = async ({ avatars }: ChatTables): Promise<OwnPeople> =>
  new Map((await avatars.toArray()).map((avatar) => [avatar.id, avatar]))

/**
 * The same without asking the store each time. A write that read them in its own transaction would
 * hold up whoever signs meanwhile.
 */
export const ownPeople = untilTablesChange(['avatars'], readOwnPeople)
