import { shallowRef, type ShallowRef, watch } from 'vue'
import { currentIdentity } from '@/account/current-user'
import { logError } from '@/base/errors'
import type { ChatRow } from '@/client/contract/types'
import { db } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'

/** Nicknames by DID and by avatar id. */
export type Nicknames = ReadonlyMap<string, string>

const NO_NICKNAMES: Nicknames = new Map()

/** Returns the live nicknames that the current identity has given to its contacts. */
export function useContactNicknames(): Readonly<ShallowRef<Nicknames>> {
  const nicknames = shallowRef(NO_NICKNAMES)
  watch(
    () => currentIdentity()?.id,
    (localUserId, _, onCleanup) => {
      nicknames.value = NO_NICKNAMES
      if (!localUserId) return
      const query = liveQuery(() => db.contacts.where({ localUserId }).toArray()).subscribe({
        next(contacts) {
          const entries = contacts.flatMap(({ avatarDid, avatarId, nickname }) =>
            [avatarDid, avatarId].flatMap((id) =>
              id && nickname ? [[id, nickname] as const] : [],
            ),
          )
          nicknames.value = entries.length ? new Map(entries) : NO_NICKNAMES
        },
        error: logError('[ChatStore] The contacts were not read:'),
      })
      onCleanup(() => query.unsubscribe())
    },
    { immediate: true },
  )
  return nicknames
}

/** The copies made for each set of nicknames, so that an unchanged row keeps its identity. */
const copies = new WeakMap<Nicknames, WeakMap<ChatRow, ChatRow>>()

/** Puts contacts' nicknames into the titles of direct chats and the senders of last messages. */
export function withNicknames(rows: readonly ChatRow[], nicknames: Nicknames): readonly ChatRow[] {
  if (!nicknames.size) return rows
  const known = copies.get(nicknames) ?? new WeakMap<ChatRow, ChatRow>()
  copies.set(nicknames, known)
  return rows.map((row) => {
    const copy = known.get(row) ?? withNickname(row, nicknames)
    known.set(row, copy)
    return copy
  })
}

function withNickname(row: ChatRow, nicknames: Nicknames): ChatRow {
  const { type, peer = '', lastMessage } = row
  const title = type === 'direct' && nicknames.get(peer)
  const author = nicknames.get(lastMessage?.authorId ?? '')
  if (!title && !author) return row
  return {
    ...row,
    ...(title && { title }),
    ...(author && { lastMessageSenderName: author, lastMessage: { ...lastMessage, author } }),
  }
}
