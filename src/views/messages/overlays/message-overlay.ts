import { shallowRef } from 'vue'
import type { Point, Box } from '../../menus/placement'

/** What the user pressed to open a message's menu. */
export interface MenuRequest {
  position: Point
  /** The message's bubble, if the menu should stay clear of it. */
  avoid?: Box | undefined
  /** The text selected in the message's bubble at the time of the press. */
  selectedText: string
  /** The URL of the link under the pointer, if any. */
  link?: string | undefined
  /** The file under the pointer, if any. */
  fileId?: string | undefined
}

export type MessageOverlay = { chatId: string; messageId: string } & (
  | ({ kind: 'menu' } & MenuRequest)
  | { kind: 'details' }
  | { kind: 'readers'; anchor: DOMRect }
  | { kind: 'reaction'; anchor: DOMRect; emoji: string }
)

/**
 * The page's one open message menu, popover or details dialog. Rows set it and `MessageOverlays`
 * renders it, so it stays open when its row is scrolled away and unmounted.
 */
export const messageOverlay = shallowRef<MessageOverlay>()
