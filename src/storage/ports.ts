import { definePorts } from '@/base/ports'
import type { ChunkStore } from './chunk-store'
import type { ChatRow } from './schema'

/** The in-memory copy of the user's settings. */
export interface AccountSettings {
  /** Returns the local user's id and current settings, or null if there is no user yet. */
  localUser(): { id: string; settings: Record<string, unknown> } | null
  adoptSettings(settings: Record<string, unknown>): void
}

/** Sends changed settings to the account's other devices and to its backup. */
export interface SettingsSync {
  publishSettingsChange(changed: Record<string, unknown>): void
  /** Schedules a snapshot of the account. It holds all chat keys, so it may wait some minutes. */
  saveVaultLater?(): Promise<void>
}

/** Applies a setting to a screen or service. Returns false if it cannot be applied yet. */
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

/** The settings that a local node has to be told about. */
export interface NodeSettings {
  tellAutoDownload(settings: Record<string, unknown>): Promise<NodeAnswer>
}

/** The calls that the storage layer makes to higher layers. */
export interface StoragePorts {
  /**
   * Whether a member held "msg:delete_any" in a chat at time `at` (µs). If null, the current roles
   * of the member's seat decide.
   */
  mayDeleteAny: ((chat: ChatRow, did: string, at: number) => Promise<boolean>) | null
  /** Chooses the chunk store, given the one in the database. If null, that one is used. */
  fileChunks: ((inDatabase: ChunkStore) => ChunkStore) | null
  /** Returns the language that a new user starts with. If null, it is English. */
  locale: (() => string) | null
  /** Translates a key into the current language. Returns null for an unknown key. */
  text: ((key: string) => string | null) | null
  account: AccountSettings | null
  /** If null, changed settings stay on this device. */
  settingsSync: SettingsSync | null
  /** A setting without an effect here is only stored. */
  effects: Partial<SettingEffects> | null
  /** Returns the local node, or null if none is connected. */
  node: (() => NodeSettings | null) | null
}

export const storagePorts = definePorts<StoragePorts>('storage', {
  mayDeleteAny: null,
  fileChunks: null,
  locale: null,
  text: null,
  account: null,
  settingsSync: null,
  effects: null,
  node: null,
})

const overrides = new WeakMap<object, Partial<StoragePorts>>()

/** Returns the page's ports, overridden by any that were filled for this database. */
export function databasePorts(database: object): Readonly<StoragePorts> {
  const own = overrides.get(database)
  return own ? storagePorts.create({ ...storagePorts.get(), ...own }) : storagePorts.get()
}

/** Fills ports for one database only, for running several clients in one process. */
export function fillDatabasePorts(database: object, ports: Partial<StoragePorts>): void {
  overrides.set(database, { ...overrides.get(database), ...ports })
}
