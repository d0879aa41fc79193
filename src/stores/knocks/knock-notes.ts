import { shallowRef, triggerRef } from 'vue'
import type { MessageRow } from '@/chat/lists/chat-message-cache'

/** What the sender of an accepted request wrote with it. */
export interface KnockNote {
  /** The sender's name, or their DID if they gave none. */
  from: string
  text: string
}

const CONTENT_TYPES: readonly string[] = ['text', 'image', 'file', 'voice', 'sticker', 'forward']

/** By chat id. They last until the page is reloaded. */
const notes = shallowRef(new Map<string, KnockNote>())

/** Keeps a request's note, to be shown in the new chat until it has a message. */
export function holdKnockNote(chatId: string, note: KnockNote): void {
  if (!chatId || !note.text.trim()) return
  notes.value.set(chatId, note)
  triggerRef(notes)
}

/** Returns the chat's note. Once the chat has a message, the note is forgotten for good. */
export function heldKnockNote(chatId: string, hasContent: boolean): KnockNote | undefined {
  // Without a trigger, because callers are computed and would run again.
  if (hasContent) notes.value.delete(chatId)
  return notes.value.get(chatId)
}

export function dropKnockNote(chatId: string): void {
  notes.value.delete(chatId)
  triggerRef(notes)
}

/** Whether somebody has written in the chat, as opposed to joining it. */
export const hasContentMessages = (messages: readonly Pick<MessageRow, 'type'>[]): boolean =>
  messages.some(({ type }) => CONTENT_TYPES.includes(type))
