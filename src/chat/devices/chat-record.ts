import { isNonEmptyString, omitNullish } from '@/base/values'
import { isRecord } from '@/protocol/encoding'
import { isChatForm, isEncryptionMode, isInviteMode } from '@/protocol/trust/rules'
import type { ChatType, EncryptionMode, InviteMode } from '@/protocol/types'

// The record format in which an account's devices share the chats they have joined.

/** The name of the account collection that holds the chat records. */
export const CHATS_COLLECTION = 'chats'

const CHAT = 'chat:'

export const chatRecordKey = (chatId: string): string => CHAT + chatId

/** The exported keys of one epoch: `v` is its version, `m` the meta key, `c` the content key. */
export interface RecordedEpoch {
  v: number
  m?: string
  c?: string
}

export interface ChatMembershipRecord {
  chatId: string
  /** The slug of the chat's pool. */
  pool: string
  /** The title to show until the chat's genesis arrives. */
  name?: string
  form?: ChatType
  encryption?: EncryptionMode
  inviteMode?: InviteMode
  epochs: RecordedEpoch[]
  genesisId?: string
  /** Whether the chat carries a sticker pack. */
  isPack?: boolean
  joinedAtMicros: number
}

/** Returns the pool slug that prefixes a chat id, or the empty string if there is none. */
export const poolSlugOf = (chatId: string): string =>
  chatId.slice(0, Math.max(chatId.indexOf(':'), 0))

export const chatMembershipRecordBody = (record: ChatMembershipRecord): object => {
  const {
    chatId,
    pool,
    joinedAtMicros,
    name,
    form,
    encryption,
    inviteMode,
    epochs,
    genesisId,
    isPack,
  } = record
  return {
    t: { y: 'chat', i: chatId },
    s: {
      p: pool,
      jt: joinedAtMicros,
      ...omitNullish({ n: name, f: form, e: encryption, i: inviteMode, g: genesisId }),
      ...(epochs.length > 0 && { ks: epochs }),
      ...(isPack && { sp: true }),
    },
  }
}

/**
 * The record of a chat that the user was asked into and has declined. It has no joining time, so the
 * account's devices do not join for it.
 */
export const declinedChatRecordBody = (chatId: string): object =>
  chatMembershipRecordBody({ chatId, pool: poolSlugOf(chatId), joinedAtMicros: 0, epochs: [] })

/** The key for a declined request to be let back into a chat, whose own record must stay. */
export const declinedReturnKey = (chatId: string): string => `return:${chatId}`

export const isDeclinedChatRecord = (state: unknown): boolean => isRecord(state) && state.jt === 0

/** Parses a chat record. Returns undefined if it is malformed, or tells of a declined chat. */
export function parseChatMembershipRecord(
  key: string,
  state: unknown,
): ChatMembershipRecord | undefined {
  if (!key.startsWith(CHAT) || key.length === CHAT.length || !isRecord(state)) return undefined
  const { p: pool, jt: joinedAtMicros, n, f, e, i, g, ks, sp } = state
  if (!isNonEmptyString(pool) || typeof joinedAtMicros !== 'number' || !joinedAtMicros)
    return undefined
  return {
    chatId: key.slice(CHAT.length),
    pool,
    joinedAtMicros,
    epochs: parseEpochs(ks),
    ...(isNonEmptyString(n) && { name: n }),
    ...(isChatForm(f) && { form: f }),
    ...(isEncryptionMode(e) && { encryption: e }),
    ...(isInviteMode(i) && { inviteMode: i }),
    ...(isNonEmptyString(g) && { genesisId: g }),
    ...(sp === true && { isPack: true }),
  }
}

export const parseEpochs = (value: unknown): RecordedEpoch[] =>
  (Array.isArray(value) ? value : []).filter(isRecord).flatMap(({ v, m, c }) => {
    const keys = { ...(isNonEmptyString(m) && { m }), ...(isNonEmptyString(c) && { c }) }
    return Object.keys(keys).length ? { v: typeof v === 'number' ? v : 1, ...keys } : []
  })
