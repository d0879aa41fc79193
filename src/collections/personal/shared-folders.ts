import { asFiniteNumber, asNonEmptyString as text, omitNullish } from '@/base/values'
import { fieldsOf } from '@/protocol/encoding'
import { accountRecords, type AccountSnapshot, type SharedThing } from './account-records'
import { type PersonalRecordBody, removedIds, stripKeyPrefix } from './record-store'

const FOLDERS = 'folders'

/** A folder as the account's devices share it. */
export interface FolderRecord {
  id: string
  name: string
  order: number
  icon?: string
  /** Carried unchanged: the folders store validates them. */
  conditions: readonly unknown[]
  includedChatIds?: readonly string[]
  excludedChatIds?: readonly string[]
  stamp?: number
}

/** What the folders store needs to tell a deleted folder from one that was never published. */
export interface FolderSource {
  owner: string
  storageChat: string
  /** False until this device has caught up with the others. */
  mayPublishMissing: boolean
  /** Maps the id of each deleted folder to the time of its deletion (µs). */
  removedIds: ReadonlyMap<string, number>
}

/** Publishes a folder, or its deletion if it is null. */
export function publishFolderChange(
  id: string,
  folder: FolderRecord | null,
  records = accountRecords,
): void {
  const body = folder ? (owner: string) => folderRecordBody(folder, owner) : undefined
  if (id) void records.write(FOLDERS, folderRecordKey(id), body)
}

/** Hands the account's folders to the folders store. */
export const sharedFolders = (
  applyRemoteFolders: (folders: FolderRecord[], source: FolderSource) => Promise<void>,
): SharedThing => ({
  name: FOLDERS,
  followsRemovals: true,
  apply: async ({ place, isCaughtUp, values, removals }: AccountSnapshot) =>
    applyRemoteFolders(
      values.flatMap(({ key, state }) => parseFolderRecord(key, state) ?? []),
      {
        owner: place.owner,
        storageChat: place.chat,
        mayPublishMissing: isCaughtUp,
        removedIds: removedIds(await removals(), parseFolderKey),
      },
    ),
})

// ── The record ──

export const folderRecordKey = (id: string): string => `folder:${id}`
export const parseFolderKey = (key: string): string | undefined => stripKeyPrefix('folder:', key)

export const folderRecordBody = (folder: FolderRecord, ownDid: string): PersonalRecordBody => ({
  t: { y: 'account', i: ownDid },
  s: omitNullish({
    n: folder.name,
    or: folder.order,
    ic: text(folder.icon),
    cs: filled(folder.conditions),
    inc: filled(folder.includedChatIds),
    exc: filled(folder.excludedChatIds),
    st: folder.stamp,
  }),
})

/** Returns undefined for a record that cannot be used. */
export function parseFolderRecord(key: string, state: unknown): FolderRecord | undefined {
  const { n, or, ic, cs, inc, exc, st } = fieldsOf(state)
  const [id, name, order] = [parseFolderKey(key), text(n), asFiniteNumber(or)]
  if (!id || !name || order === undefined) return undefined
  const lists = { includedChatIds: texts(inc), excludedChatIds: texts(exc) }
  const optional = omitNullish({ ...lists, icon: text(ic), stamp: asFiniteNumber(st) })
  return { id, name, order, conditions: Array.isArray(cs) ? cs : [], ...optional }
}

const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : undefined
const filled = <Entry>(list: readonly Entry[] | undefined) => (list?.length ? list : undefined)
