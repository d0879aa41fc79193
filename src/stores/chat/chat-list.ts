import { computed, shallowRef, watch } from 'vue'
import { STORAGE_CHAT_NAME } from '@/account/storage-chat-name'
import type { ChatRow, ContractClient } from '@/client/contract/types'
import { currentLocale, translate } from '@/locales'
import { isGenesisChatId } from '@/protocol/events/genesis'
import { updateBadgeCount } from '@/platform/native/badge'
import { closeChatNotifications } from '@/platform/notifications'
import { writeLocalStorage } from '@/platform/local-storage'
import { isPackChat, packNameOf } from '@/stickers/pack-chats'
import { relayTimeNow } from '@/storage/messages/relay-clock'
import { useContacts } from '../contacts'
import { needsAttention } from '../folders/folder-rules'
import { withNicknames } from './contact-nicknames'
import { isMemberOf } from './open-chat-row'
import { watchView } from './watch-view'

/** localStorage key that tells the next page load to expect a non-empty chat list. */
export const CHATS_SEEN_KEY = 'kiv.node.chatsSeen'

export interface ChatListDeps {
  contract: ContractClient
  /** Called with each new chat list and the previous one. */
  onList: (rows: readonly ChatRow[], before: readonly ChatRow[]) => void
  /** Subscribes to these chats on their relays and syncs their history. */
  follow: (chatIds: readonly string[]) => void
}

/** Maintains the user's chat list from the contract's "chats" view. */
export function setUpChatList({ contract, onList, follow }: ChatListDeps) {
  const allChats = shallowRef<readonly ChatRow[]>([])
  const isSeen = shallowRef(false)
  let known: ReadonlySet<string> = new Set()
  let settle = (): void => {}
  const chatsReady = new Promise<void>((resolve) => (settle = resolve))

  const { nicknames } = useContacts()
  let delivered: readonly ChatRow[] | undefined
  watch([nicknames, currentLocale], () => delivered && takeList(delivered))

  // The list no longer shows the chats that were left, so nobody would find what the badge counts.
  const chatsForBadge = () => allChats.value.filter(({ leftAt }) => !leftAt)
  // The end of a mute changes this number, but no row.
  watch(
    () => (isSeen.value ? chatsForBadge().filter(needsAttention).length : undefined),
    () => void updateBadgeCount(chatsForBadge(), relayTimeNow()),
    { flush: 'sync' },
  )

  const takeList = (plainRows: readonly ChatRow[]): void => {
    delivered = plainRows
    const rows = withNicknames(plainRows, nicknames.value).map(withLocalName)
    const before = allChats.value
    allChats.value = rows
    if (!isSeen.value || !rows.length !== !before.length)
      writeLocalStorage(CHATS_SEEN_KEY, rows.length ? '1' : undefined)
    isSeen.value = true
    settle()
    // Read here or on another device, or deleted by their authors.
    const settled = before.filter(({ id, unreadCount }) => unreadCount && !rowOf(id)?.unreadCount)
    if (settled.length) void closeChatNotifications(new Set(settled.map(({ id }) => id)))
    onList(rows, before)
    followNew(rows)
  }

  function followNew(rows: readonly ChatRow[]): void {
    const joined = rows.filter(({ leftAt }) => !leftAt).map(({ id }) => id)
    const fresh = joined.filter((id) => !known.has(id))
    known = new Set(joined)
    const served = fresh.filter(isGenesisChatId)
    if (served.length < fresh.length)
      console.warn('[ChatStore] Chats without a genesis id are not served:', fresh.length)
    if (served.length) follow(served)
  }

  const isConversation = ({ id, isSystem, isStickerPack, duplicateOf }: ChatRow): boolean =>
    !isSystem && !isStickerPack && !duplicateOf && !isPackChat(id)

  const rowsById = computed(() => new Map(allChats.value.map((row) => [row.id, row])))
  const rowOf = (chatId = ''): ChatRow | undefined => rowsById.value.get(chatId)

  return {
    rowOf,
    /** Starts watching the list. Call it once; the watch lasts for the life of the page. */
    start: (): void => void watchView(contract, 'chats', {}, takeList),

    members: {
      rowOf,
      /** Returns the nickname of one of the current identity's contacts, by DID or avatar id. */
      contactNickname: (id: string) => nicknames.value.get(id),
      /** All chats, including system chats, sticker packs and duplicates. */
      allChats: computed(() => allChats.value),
      chats: computed(() => allChats.value.filter(isConversation)),
      chatsSnapshotSeen: computed(() => isSeen.value),
      /** Resolves when the chat list has first loaded. */
      chatsReady,
      /**
       * Whether a chat can be opened or must be joined first; "wait" until the chat list has loaded.
       */
      joinDecisionFor(chatId: string | undefined): 'join' | 'wait' | 'open' {
        if (!chatId) return 'join'
        if (!isSeen.value) return 'wait'
        const row = rowOf(chatId)
        return row && isMemberOf(row) ? 'open' : 'join'
      },
    },
  }
}

/**
 * Names the account's storage chat in the user's language, unless the user has renamed it, and the
 * chat of a sticker pack like the pack.
 */
function withLocalName(row: ChatRow): ChatRow {
  if (row.isStickerPack) return { ...row, title: packNameOf(row.title) }
  return row.isSystem && row.title === STORAGE_CHAT_NAME
    ? { ...row, title: translate('folder.system.sync') }
    : row
}
