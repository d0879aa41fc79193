import { sleep } from '@/base/sleep'
import { isNonEmptyString } from '@/base/values'
import type { ChatContext } from '@/chat/chat-context'
import { openPersonalKey } from '@/protocol/contact/personal-keys'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import { MAX_CORRECTION_US } from '@/protocol/time'
import { accountTimeNow, clockOffsets } from '@/storage/messages/relay-clock'
import { getInviteByCode } from './codes'
import { ExpiredInviteError, ForeignPersonalInviteError } from './errors'
import {
  type InviteData,
  type InviteKey,
  inviteCarriesChatKeys,
  LONGEST_CHAT_ID,
  readInvite,
  readLink,
} from './link'
import { decryptWithPassword } from './password-encryption'

/** How long to wait for a relay to tell the time, which it does as soon as it is connected. */
const CLOCK_WAIT_MS = 5000

/**
 * Parses an invite link. Rejects with a descriptive error if it is malformed, expired or for
 * somebody else, or the password is wrong.
 */
export async function parseInviteLink(
  context: ChatContext,
  link: string,
  password?: string,
  /** The identity that opens a personal invite. By default, the current one. */
  readerDid = context.ports.identity.current()?.did,
): Promise<InviteData> {
  const content = readLink(link)
  let invite: InviteData
  if ('sealed' in content) invite = await unsealPayload(content.sealed, password)
  else if ('code' in content) invite = await getInviteByCode(context.db, content.code)
  else invite = content.invite
  if (await hasExpired(invite)) throw new ExpiredInviteError()
  requireUsable(invite)
  if (!invite.personalFor) return invite
  return { ...invite, chatKey: await openChatKey(context, invite, readerDid) }
}

async function unsealPayload(sealed: string, password: string | undefined): Promise<InviteData> {
  if (!password) throw new Error('Password required')
  const payload = await openedPayload(sealed, password)
  if (!isRecord(payload)) throw new Error('Invalid password')
  const { chatId } = payload
  if (!isNonEmptyString(chatId) || chatId.length > LONGEST_CHAT_ID)
    throw new Error('Invalid invite: password payload is malformed')
  return { ...readInvite(payload), password: true }
}

async function openedPayload(sealed: string, password: string): Promise<unknown> {
  try {
    return safeJsonParse(await decryptWithPassword(sealed, password))
  } catch {
    return undefined
  }
}

async function hasExpired({ expiresAt }: InviteData): Promise<boolean> {
  if (!expiresAt) return false
  const overdue = () => accountTimeNow() - expiresAt.getTime() * 1000
  // A link that the browser has opened is read before any relay has answered. Until then, the time is
  // that of this device, whose clock may be fast.
  const isUnsure = overdue() <= MAX_CORRECTION_US && clockOffsets.leastOffset() === undefined
  if (overdue() > 0 && isUnsure) await nextClockCorrection()
  return overdue() > 0
}

async function nextClockCorrection(): Promise<void> {
  let stop = () => {}
  const corrected = new Promise<void>((resolve) => (stop = clockOffsets.onCorrected(resolve)))
  await Promise.race([corrected, sleep(CLOCK_WAIT_MS)])
  stop()
}

function requireUsable(invite: InviteData): void {
  const { encryptionMode, chatType, inviteToken, personalFor } = invite
  const carriesKeys = inviteCarriesChatKeys(invite)
  if (!carriesKeys && (encryptionMode === 'basic' || encryptionMode === 'enhanced'))
    throw new Error('Invalid invite: no encryption key. All chats must be encrypted.')
  if (carriesKeys && !inviteToken && !personalFor && chatType !== 'channel')
    throw new Error('Invalid invite: no seat token (it). Возможно, ссылка обрезана при копировании')
}

/** Decrypts a personal invite's chat key with the keys of the identity that it names. */
async function openChatKey(
  { db, keys: { coldKeys, hotKeys } }: ChatContext,
  { personalFor, chatKey }: InviteData,
  readerDid: string | undefined,
): Promise<InviteKey> {
  // Without an identity on this device, the reader cannot be the recipient either.
  if (!readerDid || personalFor !== readerDid) throw new ForeignPersonalInviteError()
  if (typeof chatKey !== 'string')
    throw new Error('Личное приглашение: ключ чата в ссылке — структура, а ожидался текст')
  if (chatKey === 'none') return chatKey
  const reader = await db.avatars.filter(({ did }) => did === readerDid).first()
  if (!reader) throw new Error(`No identity on this device has the DID ${readerDid}`)
  return openPersonalKey(chatKey, {
    cold: (ephemeral) => coldKeys.deriveSharedSecret(reader.id, ephemeral),
    hot: (ephemeral) => hotKeys.deriveSharedSecret(reader.id, ephemeral, 'raw'),
  })
}
