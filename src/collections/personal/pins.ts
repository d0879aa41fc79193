import { isRecord } from '@/protocol/encoding'
import type { PersonalRecordStore } from './record-store'

/** Name of the collection that lists the pinned chats. */
export const PINNED_COLLECTION = 'pinned'

const CHAT = 'chat:'

export const pinnedRecordKey = (chatId: string): string => CHAT + chatId

/** Pins or unpins a chat on all devices of the account. */
export async function setChatPinned(
  access: PersonalRecordStore,
  chatId: string,
  pinned: boolean,
): Promise<void> {
  const { chat, owner } = await access.where()
  const key = pinnedRecordKey(chatId)
  if (Boolean(await access.value(chat, owner, key)) === pinned) return
  // An empty body removes the value.
  const body = pinned ? { t: { y: 'chat', i: chatId }, s: { t: access.nowMicros() } } : {}
  await access.write(chat, { owner, name: PINNED_COLLECTION, key, body })
}

/**
 * Maps the id of each pinned chat to the time it was pinned (µs), or undefined if that is unknown.
 */
export const pinnedChatTimes = (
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
