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

/** The types of the settings that have a default value. */
export interface DefaultedSettings {
  fontSize: 'small' | 'medium' | 'large'
  chatLayout: 'bubbles' | 'column'
  showAvatarImages: boolean
  showDeletedMessages: boolean
  attachButtonSide: 'right' | 'left'
  composerFormat: 'auto' | 'md' | 'adoc' | 'html' | 'plain'
  chatIconLook: 'normal' | 'corner' | 'off'
  galleryVideoAutoplay: boolean
  searchAcrossFolders: boolean
  splitView: boolean
  showPlaylistsFolder: boolean
  showStickerPackFolder: boolean
  showSyncFolder: boolean
  showTrashFolder: boolean
  shareActivityIndicators: boolean
  shareReadReceipts: boolean
  enterToSend: boolean
  showTimestamps: boolean
  askBeforeKeySharing: boolean
  strangersMayKnock: boolean
  tellBlockedTheyAreBlocked: boolean
  playerDuringCall: 'pause' | 'duck'
  presenceMode: 'full' | 'hidden' | 'economy'
  messageAnimations: 'off' | 'once' | 'always'
  pauseAnimationsOnBlur: boolean
  /** A built-in shape or one that the user added. */
  videoNoteShape: string
  recordMode: 'voice' | 'note'
}

export const DEFAULT_SETTINGS: Readonly<DefaultedSettings> = {
  fontSize: 'medium',
  chatLayout: 'bubbles',
  showAvatarImages: true,
  showDeletedMessages: false,
  attachButtonSide: 'right',
  composerFormat: 'auto',
  chatIconLook: 'normal',
  galleryVideoAutoplay: false,
  searchAcrossFolders: false,
  splitView: false,
  showPlaylistsFolder: true,
  showStickerPackFolder: false,
  showSyncFolder: false,
  showTrashFolder: false,
  shareActivityIndicators: true,
  shareReadReceipts: true,
  enterToSend: true,
  showTimestamps: true,
  askBeforeKeySharing: false,
  strangersMayKnock: true,
  tellBlockedTheyAreBlocked: false,
  playerDuringCall: 'pause',
  presenceMode: 'full',
  messageAnimations: 'always',
  pauseAnimationsOnBlur: true,
  videoNoteShape: 'circle',
  recordMode: 'voice',
}

/** Returns a setting's stored value, or its default if none is stored. */
export function settingOrDefault<Key extends keyof DefaultedSettings>(
  settings: Readonly<Record<string, unknown>> | null | undefined,
  key: Key,
): DefaultedSettings[Key] {
  // The cast is safe: only this app writes settings, on this device or another one of the account.
  return (settings?.[key] as DefaultedSettings[Key] | null | undefined) ?? DEFAULT_SETTINGS[key]
}
