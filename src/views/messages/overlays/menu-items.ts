import {
  albumsOutline,
  arrowRedoOutline,
  arrowUndoOutline,
  attachOutline,
  chatboxEllipsesOutline,
  checkmarkCircleOutline,
  cloudDownloadOutline,
  copyOutline,
  createOutline,
  downloadOutline,
  informationCircleOutline,
  linkOutline,
  musicalNotesOutline,
  pinOutline,
  pricetagOutline,
  shapesOutline,
  shareOutline,
} from 'ionicons/icons'
import type { TakeableShape } from '../notes/shapes'

/** The file of a message that the menu's file actions apply to. */
export interface MenuFileTarget {
  fileId: string
  name: string
  /** Whether the whole file is on this device. */
  isAvailable: boolean
  mime: string
  canEditInfo: boolean
  canAttachPart: boolean
  /** The frame of a video note that the user may add to their own. */
  takeableShape?: TakeableShape | undefined
}

/** The facts about a message that decide which actions its menu offers. */
export interface MessageMenuFacts {
  /** Whether the user may write in the chat, which replying and pinning need. */
  mayPost: boolean
  canEdit: boolean
  canDelete: boolean
  canForward: boolean
  /** Whether something is selected in the message's bubble. */
  hasSelection: boolean
  /** Whether the selection is part of the message's text. */
  canQuote: boolean
  hasText: boolean
  pinned: boolean
  /** The URL of the link under the pointer, if any. */
  linkTarget?: string | undefined
  fileTarget?: MenuFileTarget | undefined
}

/** The icon and the text key of each action. */
const LOOKS = {
  reply: [arrowUndoOutline, 'msg_menu.reply'],
  quote: [chatboxEllipsesOutline, 'msg_menu.quote'],
  'copy-selection': [copyOutline, 'msg_menu.copy_selection'],
  'copy-link': [linkOutline, 'msg_menu.copy_link'],
  copy: [copyOutline, 'common.copy'],
  forward: [arrowRedoOutline, 'msg_menu.forward'],
  edit: [createOutline, 'msg_menu.edit'],
  select: [checkmarkCircleOutline, 'msg_menu.select'],
  pin: [pinOutline, 'msg_menu.pin'],
  'add-to-list': [albumsOutline, 'msg_menu.add_to_list'],
  details: [informationCircleOutline, 'msg_menu.details'],
  'file-save': [downloadOutline, 'files.save_to_disk'],
  'file-fetch': [cloudDownloadOutline, 'file_message.fetch'],
  'file-share': [shareOutline, 'files.share'],
  'file-info': [pricetagOutline, 'file_menu.edit_info'],
  'file-attach-part': [attachOutline, 'file_menu.attach_part'],
  'file-set-ringtone': [musicalNotesOutline, 'file_menu.set_ringtone'],
  'file-take-shape': [shapesOutline, 'video_note.take_shape.menu'],
  'file-copy-name': [copyOutline, 'file_menu.copy_name'],
} as const

export type MenuAction = keyof typeof LOOKS | 'delete' | 'file-delete'

const item = (action: keyof typeof LOOKS, isOffered: unknown, text: string = LOOKS[action][1]) =>
  isOffered ? [{ action, icon: LOOKS[action][0], text }] : []

/** Returns the items at the top of the message menu's first page. */
export function firstPageItems(offer: MessageMenuFacts) {
  const {
    mayPost,
    canEdit,
    canForward,
    canQuote,
    hasSelection,
    hasText,
    linkTarget,
    fileTarget: file,
  } = offer
  return [
    item('reply', mayPost),
    item('quote', mayPost && canQuote),
    item('copy-selection', hasSelection),
    item(file?.isAvailable ? 'file-save' : 'file-fetch', file),
    item('copy-link', !file && linkTarget),
    item('copy', !file && !linkTarget && hasText && !hasSelection),
    item('forward', canForward),
    item('edit', canEdit),
    item('file-share', file?.isAvailable && !canEdit),
    item('select', true),
  ].flat()
}

/** Returns the items of the message menu's "More" page. */
export function morePageItems(offer: MessageMenuFacts) {
  const { mayPost, canEdit, hasText, pinned, linkTarget, fileTarget: file } = offer
  return [
    item('pin', mayPost, pinned ? 'msg_menu.unpin' : undefined),
    item('copy', !file && linkTarget && hasText),
    item('add-to-list', mayPost),
    item('copy', file && hasText, 'msg_menu.copy_caption'),
    item('file-share', file?.isAvailable && canEdit),
    item('file-info', file?.canEditInfo),
    item('file-attach-part', file?.canAttachPart),
    item('file-set-ringtone', file?.mime.startsWith('audio/')),
    item('file-take-shape', file?.takeableShape),
    item('file-copy-name', file),
    item('details', true),
  ].flat()
}
