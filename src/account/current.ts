import { shallowRef } from 'vue'
import type { AvatarRow, LocalUserRow } from '@/storage/schema'

// Who uses the page. Rows are replaced, never changed in place.

const user = shallowRef<LocalUserRow | null>(null)
const identities = shallowRef<readonly AvatarRow[]>([])
const current = shallowRef<AvatarRow | null>(null)

/** The device's owner, once the start has read it. */
export const localUser = (): LocalUserRow | null => user.value
export const ownIdentities = (): readonly AvatarRow[] => identities.value
/** The identity that the person speaks with. */
export const currentIdentity = (): AvatarRow | null => current.value

export const setLocalUser = (row: LocalUserRow | null): void => void (user.value = row)
export const setOwnIdentities = (rows: readonly AvatarRow[]): void => void (identities.value = rows)
export const setCurrentIdentity = (row: AvatarRow | null): void => void (current.value = row)
