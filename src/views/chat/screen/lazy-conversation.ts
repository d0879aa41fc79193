import { useTimeoutFn, whenever } from '@vueuse/core'
import { logError } from '@/base/errors'
import { lazyComponent } from '@/shell/lazy-component'

/** Lets the welcome card or the chat list appear before the download competes with them. */
const PRELOAD_DELAY_MS = 200

const load = () => import('./conversation-components')

export const ChatDialogsHost = lazyComponent(async () => (await load()).ChatDialogsHost)
export const ChatPaneArea = lazyComponent(async () => (await load()).ChatPaneArea)
export const MessageInput = lazyComponent(async () => (await load()).MessageInput)

/**
 * Loads the timeline and the composer as soon as a chat is about to open, or else shortly after the
 * screen has its first content.
 */
export function preloadConversation(isOpening: () => boolean, hasContent: () => boolean): void {
  const preload = () => void load().catch(logError('[ChatView] The timeline did not load:'))
  const later = useTimeoutFn(preload, PRELOAD_DELAY_MS, { immediate: false })
  whenever(isOpening, preload, { immediate: true })
  whenever(hasContent, () => later.start(), { immediate: true })
}
