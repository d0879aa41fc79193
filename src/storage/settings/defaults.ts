/** The settings that have a default, with the values they take. */
export interface DefaultedSettings {
  fontSize: 'small' | 'medium' | 'large'
  chatLayout: 'bubbles' | 'column'
  showAvatarImages: boolean
  showDeletedMessages: boolean
  attachButtonSide: 'right' | 'left'
  composerFormat: 'auto' | 'md' | 'adoc' | 'html' | 'plain'
  chatIconLook: 'normal' | 'corner' | 'off'
  galleryVideoAutoplay: boolean
  splitView: boolean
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
  /** A built-in shape or one of the person's own. */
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
  splitView: false,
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

/** The stored value, or the default when none is stored. */
export function settingOrDefault<Key extends keyof DefaultedSettings>(
  settings: Readonly<Record<string, unknown>> | null | undefined,
  key: Key,
): DefaultedSettings[Key] {
  // Settings are written by this app only, here or on another device of the account.
  return (settings?.[key] as DefaultedSettings[Key] | null | undefined) ?? DEFAULT_SETTINGS[key]
}
