import { sleep } from '@/base/sleep'
import { loadSettings } from '@/pages/lazy-settings'
import { preload } from '@/shell/lazy-component'
import { oncePerRelease } from '@/shell/once-per-release'

/** Leaves the page time for its own work between two modules. */
const PAUSE_MS = 50

/** What a press in the chat list or in a chat opens, most used first. */
const DIALOGS = [
  () => import('@/views/chat/ChatMenu.vue'),
  () => import('@/views/chat/list/ChatItemContextMenu.vue'),
  () => import('@/views/chat/info/ChatInfoModal.vue'),
  () => import('@/views/chat/create/CreateChatModal.vue'),
  () => import('@/views/invites/InviteModal.vue'),
  () => import('qr'),
  // Without this code, a call during an outage could not say why it does not start.
  () => import('@/views/calls/starting/start-call'),
  () => import('@/views/calls/call-screens'),
  () => import('@/calls/mesh/mesh-session'),
  () => import('@/calls/sound/player'),
  () => import('@/views/stickers/picker/StickerSheet.vue'),
  () => import('@/views/search/SidebarSearch.vue'),
  () => import('@/views/contacts/ContactsList.vue'),
  () => import('@/views/people/participants/ParticipantsList.vue'),
  () => import('@/views/people/participants/ParticipantCard.vue'),
  () => import('@/views/chat/files/drawer/ChatMediaDrawer.vue'),
  () => import('@/views/chat/screen/viewer/ViewerHost.vue'),
  () => import('@/views/viewer/video/VideoSlide.vue'),
  () => import('@/views/viewer/audio/AudioSlide.vue'),
  () => import('@/views/viewer/documents/DocumentSlide.vue'),
  () => import('@/views/messages/reader/LongMessageReaderModal.vue'),
  () => import('@/views/messages/overlays/MessageDetailsModal.vue'),
  () => import('@/views/menus/EmojiPanel.vue'),
  () => import('@/views/chat/selection/SelectionBar.vue'),
  () => import('@/views/chat/selection/ChatSelectorModal.vue'),
  () => import('@/views/chat/screen/hosts/SearchPanelHost.vue'),
  () => import('@/views/chat/screen/hosts/LeftChatHost.vue'),
  () => import('@/views/chat/screen/hosts/AvatarSelectorHost.vue'),
  () => import('@/views/chat/info/EncryptionModal.vue'),
  () => import('@/views/chat/info/FolderPickerModal.vue'),
  () => import('@/views/chat/folders/FolderEditModal.vue'),
  () => import('@/views/chat/files/queue/DownloadQueuePage.vue'),
  () => import('@/views/contacts/JoinByLinkModal.vue'),
  () => import('@/views/chat/screen/hosts/JoinCardHost.vue'),
  () => import('@/views/people/tree/InviteTreeModal.vue'),
  () => import('@/views/playlists/PlaylistsList.vue'),
  () => import('@/views/playlists/PlaylistView.vue'),
  () => import('@/views/keepers/InviteBuddyModal.vue'),
  () => import('@/views/stickers/packs/CreateStickerPackModal.vue'),
  () => import('@/stickers/squeeze/squeeze-sticker'),
  () => import('@/stickers/scores/hit-writer'),
  () => import('@/views/stickers/StickerLightbox.vue'),
  // Starting a direct chat.
  () => import('@/stores/knocks/direct-chat-invite'),
  () => import('@/contacts/remember-direct-peer'),
]

/** What is used less often than the settings. */
const RARE_SCREENS = [
  () => import('@/account/identity/avatar-actions'),
  () => import('@/views/chat/files/actions/run-file-action'),
  () => import('@/views/messages/composer/AttachSheet.vue'),
  () => import('@/views/viewer/pick-menu/PickMenuPopover.vue'),
  () => import('@/views/viewer/documents/CodeReader.vue'),
  () => import('@/views/viewer/documents/PlainText.vue'),
  () => import('@/views/viewer/documents/TableReader.vue'),
  () => import('@/media/mini/FloatingMiniPlayer.vue'),
  () => import('@/views/controls/DateTimePicker.vue'),
  () => import('@/pages/look/editor/ThemeEditorModal.vue'),
  () => import('@/views/stickers/packs/EditStickerPackModal.vue'),
  () => import('@/account/file/export-account'),
  () => import('@/shell/account/offer-account-replace'),
  // Without this code, the user's own ringtone would be refused as no playable audio.
  () => import('@/calls/sound/decode-sound'),
  () => import('@/diagnostics/memory/MemoryView.vue'),
  () => import('@/diagnostics/background/BackgroundWorkView.vue'),
  () => import('@/diagnostics/downloads/DownloadsQueueView.vue'),
]

/**
 * Loads the dialogs and the settings pages one after the other, so that they also open during an outage.
 * Throws if a new release has replaced their code: the page reloads only once the user asks for it.
 */
export const loadDialogsAhead = (): Promise<void> =>
  oncePerRelease('kiv.dialogs-loaded', async () => {
    const { sectionLoaders } = await loadSettings()
    for (const load of [...DIALOGS, ...sectionLoaders, ...RARE_SCREENS]) {
      await sleep(PAUSE_MS)
      await preload(load)
    }
  })
