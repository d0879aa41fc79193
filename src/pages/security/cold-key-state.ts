import { computed, shallowRef } from 'vue'
import { type LockholdLinkState, readLockholdLink } from '@/account/lockhold/lockhold-link'
import { nodeVault } from '@/client/node/current-node'
import { coldKeyOwner, getColdKeySource } from '@/keys/identity/key-source'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { db } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'

export type ColdKeyHolder = ReturnType<typeof coldKeyOwner>

export interface ColdKeyState {
  holder: ColdKeyHolder
  /** Whether this device has an identity whose key can be held. */
  hasOwner: boolean
  /** Whether the owner's private key is stored in this browser. */
  isHere: boolean
  hasPassword: boolean
  /** Present only if the extension holds the key. */
  link?: LockholdLinkState
}

const readHolder = (): ColdKeyHolder =>
  coldKeyOwner({ behindNodeVault: nodeVault() !== null, windowSource: getColdKeySource() })

const state = shallowRef<ColdKeyState>()

/** Undefined until it has been read for the first time. */
export const coldKeyState = computed(() => state.value)
export const coldKeyHolder = computed(() => state.value?.holder ?? readHolder())

export async function refreshColdKeyState(): Promise<void> {
  const holder = readHolder()
  const owner = await findKeyOwner()
  const localKey = createLocalColdKeySigner()
  state.value = {
    holder,
    hasOwner: owner !== undefined,
    isHere: owner !== undefined && (await localKey.status(owner.id)) === 'present',
    hasPassword:
      holder === 'local' && owner !== undefined && (await localKey.hasUserPassword(owner.id)),
    ...(holder === 'lockhold' && { link: await readLockholdLink() }),
  }
}

/** Returns the identity whose cold key is the account's root. */
export async function findKeyOwner(): Promise<AvatarRow | undefined> {
  const avatars = await db.avatars.toArray()
  return avatars.find(({ isDefault }) => isDefault) ?? avatars[0]
}
