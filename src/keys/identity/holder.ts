import type { ColdKeyAccess, HotKeyAccess, KeyHolder } from './access'
import { getKeyStore } from '../sealed/key-store'
import { createLocalColdKeySigner } from './local-cold-key'
import { createLocalHotKeySigner } from './local-hot-key'
import { createLockholdColdKeySigner, createLockholdHotKeySigner } from './lockhold-keys'
import type { KeyDatabase } from '../ports'

const HOLDER_KEY = 'kiv.coldKeySource'

let coldAccess: ColdKeyAccess | undefined
let hotAccess: HotKeyAccess | undefined

/** Who holds this person's keys. The hot key follows the cold one. */
export function getColdKeySource(): KeyHolder {
  try {
    return localStorage.getItem(HOLDER_KEY) === 'lockhold' ? 'lockhold' : 'local'
  } catch {
    return 'local' // the browser keeps no storage for this page
  }
}

export function setColdKeySource(source: KeyHolder): void {
  localStorage.setItem(HOLDER_KEY, source)
  coldAccess = undefined
}

/** The page's access to cold keys. Ask for it at every use: the holder may change. */
export function getColdKeyAccess(): ColdKeyAccess {
  const source = getColdKeySource()
  if (coldAccess?.source !== source)
    coldAccess = source === 'lockhold' ? createLockholdColdKeySigner() : createLocalColdKeySigner()
  return coldAccess
}

export function resetColdKeyAccess(): void {
  coldAccess = undefined
  getKeyStore().lock()
}

/** The page's access to hot keys; with a database, a new one that reads there. */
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
