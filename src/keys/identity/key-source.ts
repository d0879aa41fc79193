import type { ColdKeyAccess, HotKeyAccess, KeySource } from './key-access'
import { getKeyStore } from '../sealed/key-store'
import { createLocalColdKeySigner } from './local-cold-key'
import { createLocalHotKeySigner } from './local-hot-key'
import { createLockholdColdKeySigner, createLockholdHotKeySigner } from './lockhold-keys'
import type { KeyDatabase } from '../rows'

const HOLDER_KEY = 'kiv.coldKeySource'

let coldAccess: ColdKeyAccess | undefined
let hotAccess: HotKeyAccess | undefined

/** Returns where the user's private keys are kept. The setting covers hot keys as well. */
export function getColdKeySource(): KeySource {
  try {
    return localStorage.getItem(HOLDER_KEY) === 'lockhold' ? 'lockhold' : 'local'
  } catch {
    return 'local' // localStorage is unavailable
  }
}

/** Returns who holds the keys. A local node holds them itself, whatever is stored in the page. */
export const coldKeyOwner = ({
  behindNodeVault,
  windowSource,
}: {
  behindNodeVault: boolean
  windowSource: KeySource
}): KeySource | 'node' => (behindNodeVault ? 'node' : windowSource)

export function setColdKeySource(source: KeySource): void {
  localStorage.setItem(HOLDER_KEY, source)
  coldAccess = undefined
}

/** Returns the page's cold key accessor. Do not cache it: the key source can change. */
export function getColdKeyAccess(): ColdKeyAccess {
  const source = getColdKeySource()
  if (coldAccess?.source !== source)
    coldAccess = source === 'lockhold' ? createLockholdColdKeySigner() : createLocalColdKeySigner()
  return coldAccess
}

export function resetColdKeyAccess(): void {
  coldAccess = undefined
  getKeyStore().lockKeyStore()
}

/** Returns the page's hot key accessor, or a new one that reads from `db` if that is given. */
export function getHotKeyAccess(db?: KeyDatabase): HotKeyAccess {
  const source = getColdKeySource()
  if (!db && hotAccess?.source === source) return hotAccess
  const made = source === 'lockhold' ? createLockholdHotKeySigner() : createLocalHotKeySigner(db)
  if (!db) hotAccess = made
  return made
}

export function resetHotKeyAccess(): void {
  hotAccess = undefined
  getKeyStore().sealedOnceAvatars.clear()
}
