import type { ChatRow } from './schema'

/** Keeps the bytes of file chunks by their hash. */
export interface ChunkEraser {
  delete(hashes: string[]): Promise<void>
}

/** Who owns the account's settings and carries them to its other devices. */
export interface AccountSettings {
  /** The local user's id and present settings, or null before there is one. */
  localUser(): { id: string; settings: Record<string, unknown> } | null
  adoptSettings(settings: Record<string, unknown>): void
  publishSettingsChange(changed: Record<string, unknown>): void
  saveVaultSoon(): Promise<void>
}

/** Settings that take effect on a screen or in a service. False: it must wait. */
export type SettingEffect = (
  value: unknown,
  all: Record<string, unknown>,
) => boolean | Promise<boolean>

export interface SettingEffects {
  locale: SettingEffect
  theme: SettingEffect
  animations: SettingEffect
  ringtones: SettingEffect
  playerDuringCall: SettingEffect
  mediaPreloader: SettingEffect
}

export type NodeAnswer = { ok: true } | { ok: false; code: string; message: string }

/** What the database asks of the rooms above it. */
export interface StoragePorts {
  /**
   * Whether a person held "msg:delete_any" in a chat at that time (µs). Without an answer the roles
   * of the seat as it stands decide.
   */
  mayDeleteAny: ((chat: ChatRow, did: string, at: number) => Promise<boolean>) | null
  /** The chunk store of this database; without one, chunks rest in the database itself. */
  fileChunks: ((database: object) => ChunkEraser) | null
  locale(): string
  /** A text of the app in its current language. */
  text(key: string): string | null
  account: AccountSettings | null
  effects: Partial<SettingEffects>
  /** The local node as far as settings reach it, or null. */
  node(): { tellAutoDownload(settings: Record<string, unknown>): Promise<NodeAnswer> } | null
}

const unfilled: StoragePorts = {
  mayDeleteAny: null,
  fileChunks: null,
  locale: () => 'en',
  text: () => null,
  account: null,
  effects: {},
  node: () => null,
}

let ports = unfilled
const portsOfDatabase = new WeakMap<object, Partial<StoragePorts>>()

/** The page's ports; a database may have some of its own. */
export const storagePorts = (database?: object): StoragePorts => ({
  ...ports,
  ...(database && portsOfDatabase.get(database)),
})

/** Fills the ports, or those of one database; those left out answer as before. */
export function setStoragePorts(filled: Partial<StoragePorts>, database?: object): void {
  if (database) portsOfDatabase.set(database, filled)
  else ports = { ...ports, ...filled }
}
