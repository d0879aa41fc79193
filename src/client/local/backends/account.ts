import { combineStops } from '@/base/combine-stops'
import { refuseStorageChat } from '@/account/sync-chat'
import type { ChatService } from '@/chat/chat-service'
import type { AccountStorage } from '@/chat/devices/account-storage'
import { BLOCKED, setBlocked, setPersonBlocked } from '@/chat/devices/blocks'
import { createPersonalRecordStore, type Identity } from '@/chat/devices/chat-list-sync'
import { resolveDirectChatTitles } from '@/chat/send/direct-chat-titles'
import { PINNED_COLLECTION, setChatPinned } from '@/collections/personal/pins'
import type { CommandParams, KeyRotationReport } from '../../contract/types'
import type { BlockedSource } from '../deps'
import { CommandError } from '../refusals'
import { titleOf } from '../watches/chat-rows'
import { readNicknames } from '../watches/chats'

function personalCollection(
  chats: ChatService,
  account: AccountStorage,
  name: string,
  identity: Identity | null = chats.ports.identity.current(),
) {
  if (identity?.did) return createPersonalRecordStore(account, identity, name)
  throw new Error(`Личности нет: ${name === BLOCKED ? 'блокировать' : 'закреплять'} некому`)
}

export const blockedSource = (chats: ChatService, account: AccountStorage): BlockedSource => ({
  async values() {
    // The screens watch the list before the first identity exists.
    if (!chats.ports.identity.current()?.did) return []
    const place = await personalCollection(chats, account, BLOCKED).where()
    return account.values({ ...place, name: BLOCKED })
  },
  onChanged(listener) {
    return combineStops(
      chats.collections.onChange(listener),
      account.onChanged(listener),
      // Each identity has its own block list, so switching identity changes the view.
      chats.identities.onChanged(listener),
    )
  },
})

/** Implements the commands that change the account's personal state. */
export function accountCommands(chats: ChatService, account: AccountStorage) {
  const blockedCollection = () => personalCollection(chats, account, BLOCKED)
  const pinnedCollection = () => personalCollection(chats, account, PINNED_COLLECTION)
  const unpin = async (chatId: string) => setChatPinned(pinnedCollection(), chatId, false)
  const dropFromAccount = (chatId: string) =>
    chats
      .dropChatMembership(chatId)
      .catch((error: unknown) => console.warn('[ChatStore] The chat is still listed:', error))

  /** Returns the name under which the chat list shows the chat to the identity. */
  async function nameOf(chatId: string, owner?: Identity): Promise<string | undefined> {
    const chat = await chats.db.chats.get(chatId)
    if (chat?.type !== 'direct') return chat?.name
    const nicknames = await readNicknames({ db: chats.db, localUserId: () => owner?.id })
    const titles = await resolveDirectChatTitles(chats, [chat], owner?.did, nicknames)
    return titleOf(chat, {
      ownDidOf: () => owner?.did,
      directTitleOf: ({ id }) => titles.get(id),
    })
  }

  async function blockChat(chatId: string): Promise<void> {
    await refuseStorageChat(chats.db, chatId)
    // Each identity adopts the chats on its own list, and looks for blocks on its own list only.
    const owner = await chats.identities.seatIdentityOf(chatId)
    const blocks = personalCollection(chats, account, BLOCKED, owner)
    // Erasing cannot be undone, and without the block the chat would come back.
    if (!(await account.canWrite(await blocks.where())))
      throw new Error('хранилище учётки не готово')
    const name = await nameOf(chatId, owner)
    if (await chats.db.chats.get(chatId)) await chats.leaveChat(chatId)
    // The chat's row tells whose list it is on, so take it off before erasing it.
    await dropFromAccount(chatId)
    // If the page closes while it erases a long history, the next one finds the block and goes on.
    await setBlocked(blocks, chatId, true, name)
    await chats.purgeChat(chatId)
  }

  return {
    async pinChat({ chat, pinned }: CommandParams['chat.pin']) {
      if (!(await chats.db.chats.get(chat))) throw new Error('Нет чата')
      await setChatPinned(pinnedCollection(), chat, pinned)
    },
    async leave({ chat }: CommandParams['chat.leave']) {
      await chats.whenServicesUp()
      await chats.leaveChat(chat)
      await unpin(chat).catch((error: unknown) =>
        console.warn('[ChatStore] The chat is still pinned:', error),
      )
      await dropFromAccount(chat)
    },
    blockAdd: async ({ chat, did = '' }: CommandParams['block.add']) =>
      chat ? blockChat(chat) : setPersonBlocked(blockedCollection(), did, true),
    blockRemove: async ({ chat, did = '' }: CommandParams['block.remove']) =>
      chat
        ? setBlocked(blockedCollection(), chat, false)
        : setPersonBlocked(blockedCollection(), did, false),

    async rotateProfileKey(): Promise<KeyRotationReport> {
      const { db, keys, ports } = chats
      const avatar = await db.avatars.get(ports.identity.current()?.id ?? '')
      if (!avatar) throw new Error('Текущей личности нет — ротировать нечего')
      const { ColdKeyUnavailable, rotateOwnHotKey } =
        await import('@/keys/identity/hot-key-rotation')
      const { published, refused } = await rotateOwnHotKey(
        avatar,
        chats.publishHotKeyRotation,
        undefined,
        {
          db,
          cold: keys.coldKeys,
          hot: keys.hotKeys,
          store: keys.keyStore,
          publicKeys: keys.avatarKeys,
          pending: keys.hotKeyPending,
          personalState: account.personalState,
        },
      ).catch((error: unknown) => {
        throw error instanceof ColdKeyUnavailable
          ? new CommandError('unsupported', error.message)
          : error
      })
      // The last snapshot is encrypted to the old key, which a new device will not have.
      account.scheduleVaultUpdate()
      return { published, refused: refused.map(({ chatId: chat, reason }) => ({ chat, reason })) }
    },
  }
}
