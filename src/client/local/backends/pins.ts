import type { BlockAccess } from '@/chat/devices/blocks'
import { isRecord } from '@/protocol/encoding'

/** The collection that names pinned chats. */
export const PINNED_COLLECTION = 'pinned'

const CHAT = 'chat:'

/** Pins a chat for all devices of the account, or unpins it. */
export async function setChatPinned(
  access: BlockAccess,
  chatId: string,
  pinned: boolean,
): Promise<void> {
  const { chat, owner } = await access.where()
  const key = CHAT + chatId
  if (Boolean(await access.value(chat, owner, key)) === pinned) return
  // An empty body removes the value.
  const body = pinned ? { t: { y: 'chat', i: chatId }, s: { t: access.nowMicros() } } : {}
  await access.write(chat, { owner, name: PINNED_COLLECTION, key, body })
}

/** The pinned chats, and when each was pinned (µs), as far as that is known. */
export const pinnedChats = (
  values: readonly { key: string; state: unknown }[],
): Map<string, number | undefined> =>
  new Map(
    values
      .filter(({ key }) => key.startsWith(CHAT) && key.length > CHAT.length)
      .map(({ key, state }) => {
        const at = isRecord(state) ? state.t : undefined
        return [key.slice(CHAT.length), typeof at === 'number' ? at : undefined]
      }),
  )
