import { acquireTabLock } from '@/platform/tabs/tab-locks'
import type {
  LockholdChat,
  LockholdPool,
  LockholdSettings,
} from '@/account/lockhold/lockhold-service'
import type { OpenedAvatar } from '@/account/file/account-file-entries'

/** Makes the extension misbehave. */
export interface LockholdFaults {
  refusesAccess?: boolean
  /** Announces another version of the protocol. */
  otherProtocol?: boolean
  /** Claims an identity with a proof taken from elsewhere, without having its hot key. */
  replaysProof?: boolean
  /** Fails to store the account. */
  forgets?: boolean
}

export interface Vault {
  identity?: Pick<OpenedAvatar, 'did' | 'name' | 'image' | 'coldKey' | 'hotKey'>
  isLocked: boolean
  /** The origins that may use the vault. */
  sites: string[]
  pools: LockholdPool[]
  chats: LockholdChat[]
  settings?: LockholdSettings
  faults: LockholdFaults
}

const EMPTY: Vault = { isLocked: false, sites: [], pools: [], chats: [], faults: {} }

export async function readVault(): Promise<Vault> {
  const { vault } = await chrome.storage.local.get('vault')
  return { ...EMPTY, ...(vault as Vault | undefined) }
}

/** Changes are made one after the other, whichever page or worker makes them. */
export async function changeVault(change: (vault: Vault) => Partial<Vault>): Promise<void> {
  const release = await acquireTabLock('vault')
  try {
    const vault = await readVault()
    await chrome.storage.local.set({ vault: { ...vault, ...change(vault) } })
  } finally {
    release()
  }
}

/** Adds or replaces entries by their id. */
export const merge = <Entry>(
  known: readonly Entry[],
  added: readonly Entry[],
  idOf: (entry: Entry) => string,
): Entry[] => [...new Map([...known, ...added].map((entry) => [idOf(entry), entry])).values()]
