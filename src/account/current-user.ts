import { shallowRef } from 'vue'
import { Listeners } from '@/base/listeners'
import type { AvatarRow, LocalUserRow } from '@/storage/schema'

// The current user and their identities. The refs are shallow: replace rows, never mutate them.

const user = shallowRef<LocalUserRow | null>(null)
const identities = shallowRef<readonly AvatarRow[]>([])
const current = shallowRef<AvatarRow | null>(null)
const isPending = shallowRef(false)
const isImportIncomplete = shallowRef(false)
const switched = new Listeners('[CurrentUser] A listener failed:')

/** The user who owns this device, or null until `initialize` has loaded them. */
export const localUser = (): LocalUserRow | null => user.value
export const ownIdentities = (): readonly AvatarRow[] => identities.value
export const isOwnIdentity = (did: string): boolean =>
  identities.value.some((own) => own.did === did)
/** The identity that the user is currently acting as. */
export const currentIdentity = (): AvatarRow | null => current.value
/** Whether a local node holds an identity that has not arrived here yet. */
export const identityPending = (): boolean => isPending.value
/** Whether a local node was stopped in the middle of an account import. */
export const importIncomplete = (): boolean => isImportIncomplete.value

export const setIdentityPending = (on: boolean): void => void (isPending.value = on)
export const setImportIncomplete = (on: boolean): void => void (isImportIncomplete.value = on)
export const setLocalUser = (row: LocalUserRow | null): void => void (user.value = row)
export const setOwnIdentities = (rows: readonly AvatarRow[]): void => void (identities.value = rows)

export function setCurrentIdentity(row: AvatarRow | null): void {
  const before = current.value
  current.value = row
  if (row?.id !== before?.id || row?.did !== before?.did) switched.emit()
}

/** Calls the listener when the user switches to another identity, but not on profile edits. */
export const onIdentitySwitched = (listener: () => void): (() => void) => switched.add(listener)
