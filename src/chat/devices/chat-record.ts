import { isNonEmptyString, isRecord, omitNullish } from '@/protocol/encoding'
import { isChatForm, isEncryptionMode, isInviteMode } from '@/protocol/trust/rules'
import type { ChatType, EncryptionMode, InviteMode } from '@/protocol/types'

// What an account's devices tell each other of a chat that they take part in.

/** The collection that these records stand in. */
export const CHATS_COLLECTION = 'chats'

const CHAT = 'chat:'

export const chatRecordKey = (chatId: string): string => CHAT + chatId

/** The keys of one epoch, as exported texts. */
export interface RecordedEpoch {
  v: number
  m?: string
  c?: string
}

export interface ChatMembershipRecord {
  chatId: string
  /** The slug of its pool. */
  pool: string
  form?: ChatType
  encryption?: EncryptionMode
  inviteMode?: InviteMode
  epochs: RecordedEpoch[]
  genesisId?: string
  joinedAtMicros: number
}

/** The pool that a chat's id names, or an empty text. */
export const poolSlugOf = (chatId: string): string =>
  chatId.slice(0, Math.max(chatId.indexOf(':'), 0))

export const chatMembershipRecordBody = (record: ChatMembershipRecord): object => {
  const { chatId, pool, joinedAtMicros, form, encryption, inviteMode, epochs, genesisId } = record
  return {
    t: { y: 'chat', i: chatId },
    s: {
      p: pool,
      jt: joinedAtMicros,
      ...omitNullish({ f: form, e: encryption, i: inviteMode, g: genesisId }),
      ...(epochs.length > 0 && { ks: epochs }),
    },
  }
}

/** Nothing for a value that no device can have written. */
export function parseChatMembershipRecord(
  key: string,
  state: unknown,
): ChatMembershipRecord | undefined {
  if (!key.startsWith(CHAT) || key.length === CHAT.length || !isRecord(state)) return undefined
  const { p: pool, jt: joinedAtMicros, f, e, i, g, ks } = state
  if (!isNonEmptyString(pool) || typeof joinedAtMicros !== 'number' || !joinedAtMicros)
    return undefined
  return {
    chatId: key.slice(CHAT.length),
    pool,
    joinedAtMicros,
    epochs: parseEpochs(ks),
    ...(isChatForm(f) && { form: f }),
    ...(isEncryptionMode(e) && { encryption: e }),
    ...(isInviteMode(i) && { inviteMode: i }),
    ...(isNonEmptyString(g) && { genesisId: g }),
  }
}

export const parseEpochs = (value: unknown): RecordedEpoch[] =>
  (Array.isArray(value) ? value : []).filter(isRecord).flatMap(({ v, m, c }) => {
    const keys = { ...(isNonEmptyString(m) && { m }), ...(isNonEmptyString(c) && { c }) }
    return Object.keys(keys).length ? { v: typeof v === 'number' ? v : 1, ...keys } : []
  })
