/*
 * Decides which chats a folder shows and how many of them count as unread. Chats are first
 * narrowed to one visibility class, for which the trash folder is looked up in the full list of
 * folders. A system folder shows that class whole, while a user's folder filters the normal chats
 * further by its hand-picked ids and conditions. The badge counts and the check for showing the
 * trash build on the same class filter, so they agree with the lists.
 */
import type { ChatRow } from '@/client/contract/types'
import { isChatDirect } from '@/protocol/codes'
import { isRecord } from '@/protocol/encoding'
import type { FolderCondition, FolderRow } from '@/storage/schema'
import { isMutedNow } from '../mute-clock'
import { type ChatVisibility, chatVisibility, isStickerChat } from './chat-visibility'

type OwnId = string | undefined
type FolderRules = Pick<FolderRow, 'conditions' | 'includedChatIds' | 'excludedChatIds'>

const SYSTEM_FOLDER_VISIBILITY = new Map<string, ChatVisibility>([
  ['trash', 'left'],
  ['sync', 'system'],
  ['sticker-packs', 'sticker'],
])

/**
 * Pairs that no chat can meet together. Since all conditions of a folder must hold, keeping both
 * would leave it with only the chats included by hand.
 */
const OPPOSITE_CONDITIONS = new Map([
  ['muted', 'unmuted'],
  ['unmuted', 'muted'],
])

/** Returns the chats that a folder shows. A system folder shows its whole class of chats. */
export function chatsInFolder(
  folder: FolderRow,
  chats: readonly ChatRow[],
  ownId: OwnId,
  folders: readonly FolderRow[],
): ChatRow[] {
  // The class comes first, so a chat that was left stays out of a user's folder even if its id is
  // included by hand.
  const visible = chatsOfClass(folderVisibility(folder), chats, folders)
  return folder.systemType ? visible : visible.filter((chat) => matchesFolder(chat, folder, ownId))
}

/**
 * Counts chats, not messages: a chat with unreadCount 2 adds one.
 */
export const unreadChatsInFolder = (...args: Parameters<typeof chatsInFolder>): number =>
  chatsInFolder(...args).filter(needsAttention).length

export const unreadChatsTotal = (
  chats: readonly ChatRow[],
  folders: readonly FolderRow[],
): number => chatsOfClass('normal', chats, folders).filter(needsAttention).length

/**
 * Only the value true forces the folder to show; other truthy values do not.
 */
export const trashFolderShown = (
  force: unknown,
  chats: readonly ChatRow[],
  folders: readonly FolderRow[],
): boolean => force === true || chatsOfClass('left', chats, folders).length > 0

/**
 * An unknown system type gives undefined, which is no chat's class, so such a folder shows
 * nothing.
 */
export const folderVisibility = ({ systemType }: FolderRow): ChatVisibility | undefined =>
  systemType ? SYSTEM_FOLDER_VISIBILITY.get(systemType) : 'normal'

/** Chats excluded or included by hand win over the conditions, in this order. */
export function matchesFolder(chat: ChatRow, folder: FolderRules, ownId: OwnId): boolean {
  const { conditions = [], includedChatIds, excludedChatIds } = folder
  if (excludedChatIds?.includes(chat.id)) return false
  if (includedChatIds?.includes(chat.id)) return true
  // The length check matters because every() is true for an empty list: without it, a folder with
  // no conditions would show all normal chats.
  return (
    conditions.length > 0 && conditions.every((each) => matchesFolderCondition(chat, each, ownId))
  )
}

export function matchesFolderCondition(
  chat: ChatRow,
  { type, poolSlugs = [] }: FolderCondition,
  ownId: OwnId,
): boolean {
  switch (type) {
    case 'pool':
      // One matching pool is enough, and an empty list of pools matches no chat.
      return poolSlugs.some((slug) => isInPool(chat, slug))
    case 'unread':
      return chat.unreadCount > 0
    case 'read':
      return !chat.unreadCount
    case 'personal':
      return (
        isChatDirect(chat.type) || (isRecord(chat.metadata) && chat.metadata['isPersonal'] === true)
      )
    case 'creator':
      return ownId !== undefined && chat.createdBy === ownId
    case 'muted':
      return isMutedNow(chat.mutedUntil)
    case 'unmuted':
      return !isMutedNow(chat.mutedUntil)
    case 'sticker-pack':
      return isStickerChat(chat)
    case 'system':
      return chat.isSystem === true
    // A condition type unknown here matches nothing, so a folder that has one shows only its
    // hand-included chats.
    default:
      return false
  }
}

/** Returns the conditions with one type turned on or off. Turning one on drops its opposite. */
export function toggleFolderCondition(
  conditions: readonly FolderCondition[],
  type: string,
  on: boolean,
): FolderCondition[] {
  // With no argument this keeps every condition, which is what happens for a type without an
  // opposite.
  const without = (dropped?: string) => conditions.filter((each) => each.type !== dropped)
  if (!on) return without(type)
  // Already on: the copy keeps the existing condition, with any pools chosen in it.
  if (conditions.some((each) => each.type === type)) return [...conditions]
  const added = type === 'pool' ? { type, poolSlugs: [] } : { type }
  return [...without(OPPOSITE_CONDITIONS.get(type)), added]
}

/**
 * The colon must follow the slug directly: pool 'b' holds 'b:direct' but not 'bc:direct'.
 */
export const isInPool = ({ id }: ChatRow, poolSlug: string): boolean =>
  id.startsWith(poolSlug) && id[poolSlug.length] === ':'

export function chatsOfClass(
  visibility: ChatVisibility | undefined,
  chats: readonly ChatRow[],
  folders: readonly FolderRow[],
): ChatRow[] {
  const trash = folders.find(({ systemType }) => systemType === 'trash')
  return chats.filter((chat) => chatVisibility(chat, trash) === visibility)
}

/** Whether a chat counts towards unread badges. */
export const needsAttention = ({ unreadCount, mutedUntil }: ChatRow): boolean =>
  unreadCount > 0 && !isMutedNow(mutedUntil)
