import { useChatDialog } from '@/shell/dialogs/use-chat-dialog'
import { useDialog } from '@/shell/dialogs/use-dialog'

export type ChatDialogs = ReturnType<typeof useChatDialogs>

/** The state of the dialogs that a chat opens. `ChatDialogsHost` draws them. */
export const useChatDialogs = () => ({
  info: useChatDialog('chat-info'),
  encryption: useChatDialog('encryption'),
  invite: useChatDialog('invite'),
  inviteBuddy: useChatDialog('invite-buddy'),
  media: useChatDialog('media-drawer'),
  folderPicker: useChatDialog('folder-picker'),
  createPack: useDialog('create-sticker-pack'),
})
