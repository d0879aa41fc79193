import { shallowRef } from 'vue'

/** How the titles of pack chats begin. */
export const PACK_TITLE_PREFIX = 'SP: '

/**
 * The ids of sticker pack chats. The set is replaced on each change, so that dependent components
 * re-render.
 */
const packChats = shallowRef<ReadonlySet<string>>(new Set())

/** Whether the chat stores a sticker pack rather than a conversation. */
export const isPackChat = (chatId: string): boolean => packChats.value.has(chatId)

/** A new set after each change. */
export const packChatIds = (): ReadonlySet<string> => packChats.value

export const packNameOf = (title: string): string =>
  isPackChatTitle(title) ? title.slice(PACK_TITLE_PREFIX.length) : title

export const isPackChatTitle = (title: string): boolean => title.startsWith(PACK_TITLE_PREFIX)

/**
 * Whether a chat counts as a pack's by its title. A direct chat never does: its title can be the other person's
 * name, who could hide it from the user.
 */
export const isTitledAsPack = (title: string, type: string | undefined): boolean =>
  isPackChatTitle(title) && type !== 'direct'

/**
 * Returns the title that the user gives to a conversation, so that it does not count as a pack's and vanish
 * from the chat list. A no-break space looks the same.
 */
export const conversationTitle = (title: string): string =>
  isPackChatTitle(title) ? `SP:\u00a0${packNameOf(title)}` : title

export function setPackChats(chatIds: Iterable<string>): void {
  packChats.value = new Set(chatIds)
}

export function rememberPackChat(chatId: string): void {
  if (!isPackChat(chatId)) setPackChats([...packChats.value, chatId])
}

export function forgetPackChat(chatId: string): void {
  if (isPackChat(chatId)) setPackChats([...packChats.value].filter((each) => each !== chatId))
}
