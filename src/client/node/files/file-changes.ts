import { Listeners } from '@/base/listeners'
import type { StopWatch } from '../../contract/types'

const FRAME_MS = 16

const listeners = new Listeners<[chatId: string]>('[NodeFiles] A listener failed:')
const dueChats = new Set<string>()
let timer: ReturnType<typeof setTimeout> | undefined

/** Calls the listener with a chat's id when its file rows or their thumbnails have changed. */
export const onNodeFilesChanged = (listener: (chatId: string) => void): StopWatch =>
  listeners.add(listener)

export const emitFilesChanged = (chatId: string): void => listeners.emit(chatId)

/** For frequent changes: listeners are called once a frame. */
export function emitFilesChangedSoon(chatId: string): void {
  dueChats.add(chatId)
  // Not an animation frame, because a hidden page gets none.
  timer ??= setTimeout(() => {
    timer = undefined
    const chats = [...dueChats]
    dueChats.clear()
    for (const chat of chats) listeners.emit(chat)
  }, FRAME_MS)
}
