import { type SettingEffects, storagePorts } from '../ports'

/** Setting values by key, as JSON. */
export type Settings = Record<string, unknown>

/** "account" settings sync to the user's other devices, "device" settings do not. */
export type SettingScope = 'account' | 'device'

/** Applies a setting's new value. Resolves to false if it cannot be applied yet. */
export type SettingApplier = (value: unknown, all: Settings) => Promise<boolean>

export interface SettingEntry {
  scope: SettingScope
  /** Holds while no value is stored. */
  default?: unknown
  /** Stored for a new user. */
  initial?: unknown
  apply?: SettingApplier
  /** Names the prerequisite, such as "theme-file", to wait for if `apply` resolves to false. */
  needs?: string
}

const MIB = 1024 * 1024

/** Default rules for downloading media automatically. `maxSize` is in bytes; 0 means no limit. */
export const DEFAULT_AUTO_DOWNLOAD = {
  enabled: true,
  photos: { enabled: true, maxSize: 0, onWifi: true, onCellular: true },
  videos: { enabled: true, maxSize: 100 * MIB, onWifi: true, onCellular: false },
  audio: { enabled: true, maxSize: 50 * MIB, onWifi: true, onCellular: true },
  files: { enabled: false, maxSize: 10 * MIB, onWifi: true, onCellular: false },
}

export const DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS = 7

export const DEFAULT_STORAGE_LIMITS = {
  maxStorageBytes: 0,
  autoCleanupEnabled: false,
  keepDays: 30,
}

// ── Appliers ──

const effectApplier =
  (effect: keyof SettingEffects): SettingApplier =>
  async (value, all) =>
    (await storagePorts.get().effects?.[effect]?.(value, all)) ?? true

/** Like `effectApplier`, but treats an empty or non-string value as already applied. */
const nonEmptyEffectApplier = (effect: keyof SettingEffects): SettingApplier => {
  const apply = effectApplier(effect)
  return async (value, all) => typeof value !== 'string' || !value || apply(value, all)
}

const ROOT_FONT_SIZES = new Map<unknown, string>([
  ['small', '14px'],
  ['large', '19px'],
])

const applyFontSize: SettingApplier = async (value) => {
  const root = globalThis.document?.documentElement
  if (root) root.style.fontSize = ROOT_FONT_SIZES.get(value) ?? '16px'
  return true
}

const applyPlayerDuringCall: SettingApplier = (value, all) =>
  effectApplier('playerDuringCall')(value === 'duck' ? 'duck' : 'pause', all)

const applyAutoDownload: SettingApplier = async (value, all) => {
  await effectApplier('mediaPreloader')(value, all)
  const answer = await storagePorts
    .get()
    .node?.()
    ?.tellAutoDownload({
      ...(all['mediaAutoDownload'] ?? DEFAULT_AUTO_DOWNLOAD),
      maxAgeDays: all['autoDownloadMaxAgeDays'] ?? DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS,
    })
  if (!answer || answer.ok || answer.code === 'unsupported') return true
  const refusal = `[Настройки] узел не принял автозагрузку (${answer.code}): ${answer.message}`
  // A locked node receives the setting once it is unlocked, so this is not worth a warning.
  if (answer.code === 'sealed') console.info(refusal)
  else console.warn(refusal)
  return true
}

const applyAnimations = effectApplier('animations')
const applyRingtones = effectApplier('ringtones')

// ── The settings ──

/** Returns the value, typed as one of several. */
const oneOf = <Values>(value: Values): Values => value

/** Every known setting. A key that is not listed belongs to the device. */
export const SETTINGS_REGISTRY = {
  language: { scope: 'account', apply: nonEmptyEffectApplier('locale') },
  themeKey: { scope: 'account', apply: nonEmptyEffectApplier('theme'), needs: 'theme-file' },
  theme: { scope: 'account', initial: 'dark' },
  fontSize: {
    scope: 'device',
    default: oneOf<'small' | 'medium' | 'large'>('medium'),
    initial: 'medium',
    apply: applyFontSize,
  },
  chatLayout: { scope: 'device', default: oneOf<'bubbles' | 'column'>('bubbles') },
  showAvatarImages: { scope: 'device', default: true },
  showDeletedMessages: { scope: 'account', default: false },
  attachButtonSide: { scope: 'account', default: oneOf<'right' | 'left'>('right') },
  composerFormat: {
    scope: 'account',
    default: oneOf<'auto' | 'md' | 'adoc' | 'html' | 'plain'>('auto'),
  },
  galleryVideoAutoplay: { scope: 'account', default: false },
  splitView: { scope: 'device', default: false },
  enterToSend: { scope: 'account', default: true, initial: true },
  showTimestamps: { scope: 'account', default: true, initial: true },
  messageAnimations: {
    scope: 'account',
    default: oneOf<'off' | 'once' | 'always'>('always'),
    apply: applyAnimations,
  },
  pauseAnimationsOnBlur: { scope: 'account', default: true, apply: applyAnimations },
  /** A built-in shape or one that the user added. */
  videoNoteShape: { scope: 'account', default: 'circle' },
  videoNoteShapes: { scope: 'account' },
  recordMode: { scope: 'device', default: oneOf<'voice' | 'note'>('voice') },
  ringtone: { scope: 'account', apply: applyRingtones },
  ringback: { scope: 'account', apply: applyRingtones },
  notifications: {
    scope: 'account',
    initial: {
      enabled: true,
      sounds: true,
      desktop: true,
      mentions: true,
      directMessages: true,
      groupMessages: true,
    },
  },
  shareReadPosition: { scope: 'account' },
  shareReadReceipts: { scope: 'account', default: true },
  shareActivityIndicators: { scope: 'account', default: true },
  presenceMode: { scope: 'account', default: oneOf<'full' | 'hidden' | 'economy'>('full') },
  chatIconLook: { scope: 'account', default: oneOf<'normal' | 'corner' | 'off'>('normal') },
  playerDuringCall: {
    scope: 'account',
    default: oneOf<'pause' | 'duck'>('pause'),
    apply: applyPlayerDuringCall,
  },
  askBeforeKeySharing: { scope: 'account', default: false },
  strangersMayKnock: { scope: 'account', default: true },
  tellBlockedTheyAreBlocked: { scope: 'account', default: false },
  noCrossChatDedup: { scope: 'account' },
  autoLockTimeout: { scope: 'account', initial: 0 },
  autoDownloadMedia: { scope: 'device', initial: true },
  mediaAutoDownload: {
    scope: 'device',
    initial: DEFAULT_AUTO_DOWNLOAD,
    apply: applyAutoDownload,
  },
  autoDownloadMaxAgeDays: {
    scope: 'account',
    initial: DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS,
    apply: applyAutoDownload,
  },
  storageLimits: { scope: 'account', initial: DEFAULT_STORAGE_LIMITS },
  showStickerPackFolder: { scope: 'account', default: false },
  showSyncFolder: { scope: 'account', default: false },
  showTrashFolder: { scope: 'account', default: false },
  showPlaylistsFolder: { scope: 'account', default: true },
  searchAcrossFolders: { scope: 'account', default: false },
  sidebarWidth: { scope: 'device' },
  crossDeviceSync: { scope: 'device' },
  spaceBudgetBytes: { scope: 'device' },
  spaceBudgetAsked: { scope: 'device' },
  spaceBudgetPostponedAt: { scope: 'device' },
  spaceBudgetPostponedUsage: { scope: 'device' },
  multiAvatar: { scope: 'device' },
  joinProofMigratedChats: { scope: 'device' },
  knownThemeFiles: { scope: 'device' },
} satisfies Record<string, SettingEntry>

type Registry = typeof SETTINGS_REGISTRY
export type SettingKey = keyof Registry

/** The types of the settings that have a default value. */
export type DefaultedSettings = {
  [
    Key in SettingKey as Registry[Key] extends { default: unknown } ? Key : never
  ]: Registry[Key] extends {
    default: infer Value
  }
    ? Value
    : never
}

const ENTRIES: ReadonlyMap<string, SettingEntry> = new Map(Object.entries(SETTINGS_REGISTRY))

export const settingEntry = (key: string): SettingEntry | undefined => ENTRIES.get(key)

const collect = (field: 'default' | 'initial'): Settings =>
  Object.fromEntries(
    [...ENTRIES].flatMap(([key, entry]) => (field in entry ? [[key, entry[field]]] : [])),
  )

// The cast is safe: `DefaultedSettings` lists the same entries.
export const DEFAULT_SETTINGS = collect('default') as unknown as Readonly<DefaultedSettings>

/** Returns the settings that are stored for a new user. */
export const initialSettings = (language: string): Settings => ({
  ...structuredClone(collect('initial')),
  language,
})

/** Returns a setting's stored value, or its default if none is stored. */
export function settingOrDefault<Key extends keyof DefaultedSettings>(
  settings: Readonly<Settings> | null | undefined,
  key: Key,
): DefaultedSettings[Key] {
  // The cast is safe: only this app writes settings, on this device or another one of the account.
  return (settings?.[key] as DefaultedSettings[Key] | null | undefined) ?? DEFAULT_SETTINGS[key]
}
