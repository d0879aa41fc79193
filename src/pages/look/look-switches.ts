/*
 * Describes two lists of settings switches as plain data, tying a settings key to a label key and
 * a test id. A switch for a boolean setting needs no more, while one for a setting that stores one
 * of two strings also names the string for each position. Nothing here reads or writes a setting.
 */
import type { DefaultedSettings } from '@/storage/settings/registry'

export interface LookSwitch {
  /**
   * Must be a key of `DefaultedSettings`, or the entry does not compile. The type does not tie
   * `values` to the kind of setting, so a setting that stores strings needs its pair added by
   * hand.
   */
  setting: keyof DefaultedSettings
  /** The end of the text's key. */
  label: string
  testId: string
  /** The values of the setting, if it is not a boolean. */
  values?: { on: string; off: string }
}

/**
 * Turning `chatLayout` on stands for 'bubbles' and off for 'column'; `attachButtonSide` works the
 * same way with 'left' and 'right'.
 */
export const DISPLAY_SWITCHES: readonly LookSwitch[] = [
  {
    setting: 'showAvatarImages',
    label: 'show_avatars',
    testId: 'show-avatar-images-toggle',
  },
  {
    setting: 'chatLayout',
    label: 'bubble_layout',
    testId: 'column-layout-toggle',
    values: { on: 'bubbles', off: 'column' },
  },
  {
    setting: 'showDeletedMessages',
    label: 'show_deleted',
    testId: 'show-deleted-messages-toggle',
  },
  {
    setting: 'attachButtonSide',
    label: 'attach_left',
    testId: 'attach-left-toggle',
    values: { on: 'left', off: 'right' },
  },
  {
    setting: 'galleryVideoAutoplay',
    label: 'gallery_video_autoplay',
    testId: 'gallery-video-autoplay-toggle',
  },
  {
    setting: 'pauseAnimationsOnBlur',
    label: 'pause_animations_on_blur',
    testId: 'pause-animations-on-blur-toggle',
  },
  {
    setting: 'shareActivityIndicators',
    label: 'share_typing',
    testId: 'toggle-activity-indicators',
  },
  {
    setting: 'shareReadReceipts',
    label: 'share_read_receipts',
    testId: 'toggle-read-receipts',
  },
  { setting: 'enterToSend', label: 'enter_to_send', testId: 'toggle-enter-to-send' },
  { setting: 'showTimestamps', label: 'show_timestamps', testId: 'toggle-show-timestamps' },
]

export const FOLDER_SWITCHES: readonly LookSwitch[] = [
  {
    setting: 'showStickerPackFolder',
    label: 'show_stickers',
    testId: 'toggle-sticker-pack-folder',
  },
  {
    setting: 'searchAcrossFolders',
    label: 'search_across_folders',
    testId: 'toggle-search-across-folders',
  },
  { setting: 'showSyncFolder', label: 'show_sync', testId: 'toggle-sync-folder' },
  { setting: 'showTrashFolder', label: 'show_trash', testId: 'toggle-trash-folder' },
  { setting: 'showPlaylistsFolder', label: 'show_playlists', testId: 'toggle-playlists-folder' },
]
