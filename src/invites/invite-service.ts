import { isNonEmptyString, omitNullish } from '@/base/values'
import type { ChatContext } from '@/chat/chat-context'
import { keySharingConfirmed } from '@/chat/rotation/sharing'
import type { OwnIdentity } from '@/chat/ports'
import { getSigningKeys } from '@/chat/send/sender'
import { KeySharingNotConfirmedError, type KeySharingOptions } from '@/keys/epochs/key-sharing'
import { normalizeChatType } from '@/protocol/codes'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import { parseChatId, pinnedAccessState, pinnedChatClass } from '@/protocol/events/genesis'
import type { ChatClassDeclaration } from '@/protocol/types'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatRow, PoolConfig } from '@/storage/schema'
import { generateShortCode, getInviteByCode, storeInvite } from './codes'
import { joinChatWithInvite, type JoinOptions } from './join'
import {
  buildUrl,
  inviteCarriesChatKeys,
  type InviteData,
  type PoolHints,
  readInvite,
  readLink,
  sealedPayload,
  UNNAMED_CHAT,
} from './link'
import { decryptWithPassword, encryptWithPassword } from './password-encryption'

export interface InviteOptions {
  /** If set, the whole invite is encrypted with this password. */
  password?: string
  /** The invite's lifetime in hours. 0 means that it never expires. */
  expiresIn?: number
  /** With "own-copy" the link is for the user themselves, so no confirmation is needed. */
  purpose?: 'invite' | 'own-copy'
  /** Whether the user agreed to share the chat's key. If undefined, they are asked. */
  confirmed?: boolean
  /** Overrides the hints taken from the pool's configuration. */
  poolHints?: PoolHints
}

export interface IssuedInvite {
  url: string
  shortCode: string
  inviteData: InviteData
}

export class ExpiredInviteError extends Error {
  override readonly name = 'ExpiredInviteError'

  constructor(message = 'Invite has expired') {
    super(message)
  }
}

/** Issues invite links, parses received ones and joins their chats. */
export class InviteService {
  constructor(private readonly chats: ChatContext) {}

  async generateInviteLink(chatId: string, options: InviteOptions = {}): Promise<IssuedInvite> {
    const invite = await newInvite(this.chats, chatId, options)
    const { password } = options
    if (password) {
      invite.password = true
      invite.encrypted = await encryptWithPassword(JSON.stringify(sealedPayload(invite)), password)
    }
    const shortCode = generateShortCode()
    await storeInvite(this.chats.db, shortCode, invite)
    return { url: buildUrl('invite', invite, shortCode), shortCode, inviteData: invite }
  }

  /** Like `generateInviteLink`, but returns a /join/ link, which opens the app directly. */
  async generateJoinUrl(chatId: string, options?: InviteOptions): Promise<IssuedInvite> {
    const issued = await this.generateInviteLink(chatId, options)
    return { ...issued, url: issued.url.replace('/invite/', '/join/') }
  }

  /**
   * Parses an invite link. Rejects with a descriptive error if it is malformed or expired, or the
   * password is wrong.
   */
  async parseInviteLink(link: string, password?: string): Promise<InviteData> {
    const content = readLink(link)
    let invite: InviteData
    if ('sealed' in content) invite = await unsealPayload(content.sealed, password)
    else if ('code' in content) invite = await getInviteByCode(this.chats.db, content.code)
    else invite = content.invite
    requireUsable(invite)
    return invite
  }

  joinChatWithInvite = (
    invite: InviteData,
    identity: OwnIdentity,
    options?: JoinOptions,
  ): Promise<void> => joinChatWithInvite(this.chats, invite, identity, options)
}

// ── Issuing invites ──

async function newInvite(
  context: ChatContext,
  chatId: string,
  options: InviteOptions,
): Promise<InviteData> {
  const chat = await context.db.chats.get(chatId)
  if (!chat) throw new Error('Chat not found')
  requireOpenChat(chat)
  const sharedKeys = await keysToShare(context, chat, options)
  const pool = await poolOf(context, chatId)
  const { id, did } = activeIdentity(context)
  const lifetime = (options.expiresIn ?? 0) * 3_600_000
  const hotKeys = await getSigningKeys(context, { id, did }, chatId)
  const [inviteToken, inviterHotPublicKey, classHint] = await Promise.all([
    hotKeys.signInviteToken(id, chatId, did, lifetime ? { expiresIn: lifetime } : {}),
    hotKeys.publicKey(id),
    classHintOf(context, chat),
  ])
  return {
    ...sharedKeys,
    chatId,
    chatName: chat.name || UNNAMED_CHAT,
    createdBy: did,
    createdAt: new Date(),
    password: false,
    chatType: normalizeChatType(chat.type),
    invitedAtKey: orderKeyNow(),
    poolHints: { ...hintsOf(pool), ...omitEmptyHints(options.poolHints) },
    ...omitNullish({
      expiresAt: lifetime ? new Date(Date.now() + lifetime) : undefined,
      poolSlug: parseChatId(chatId)?.pool,
      poolKey: pool?.poolKey,
      encryptionMode: chat.encryptionMode,
      inviteToken,
      inviterHotPublicKey,
      classHint,
    }),
  }
}

function requireOpenChat(chat: ChatRow): void {
  if (chat.encryptionMode === 'enhanced')
    throw new Error('This chat requires a personal invite: pass personalFor (recipient DID)')
  const access = pinnedAccessState(chat)
  if (!access)
    throw new Error('Chat class is unknown (genesis not parsed yet): cannot issue an invite')
  if (chat.encryptionMode === 'basic' && access.invite === 'closed')
    throw new Error('Chat invite mode is closed: use a personal invite or open the chat first')
}

async function keysToShare(
  { keys: { chatKeys } }: ChatContext,
  { id: chatId, encryptionMode }: ChatRow,
  { purpose = 'invite', confirmed }: InviteOptions,
): Promise<Required<Pick<InviteData, 'chatKey' | 'metaKey'>>> {
  if (encryptionMode === 'none') return { chatKey: 'none', metaKey: 'none' }
  const sharing: KeySharingOptions = { purpose }
  if (purpose === 'invite') {
    sharing.confirmed = confirmed ?? (await keySharingConfirmed(purpose, chatId))
    if (!sharing.confirmed) throw new KeySharingNotConfirmedError(purpose)
  }
  const { metaKey, contentKey } = await chatKeys.exportDualKeys(chatId, sharing)
  return { chatKey: contentKey, metaKey }
}

async function poolOf({ wsAdapter }: ChatContext, chatId: string): Promise<PoolConfig | undefined> {
  const router = wsAdapter.getPoolRouter()
  await router.initialize()
  const slug = parseChatId(chatId)?.pool
  return slug === undefined ? undefined : router.getPoolBySlug(slug)
}

const hintsOf = (pool: PoolConfig | undefined): PoolHints =>
  omitEmptyHints({
    serverUrl: pool?.serverUrl,
    poolName: pool?.name,
    poolIcon: pool?.icon,
    poolColor: pool?.color,
  })

const omitEmptyHints = (hints: { [Name in keyof PoolHints]: string | undefined } = {}): PoolHints =>
  Object.fromEntries(Object.entries(hints).filter(([, hint]) => hint))

function activeIdentity({ ports }: ChatContext): OwnIdentity {
  const identity = ports.identity.current()
  if (identity?.did) return identity
  throw new Error('No active avatar — sign in to an avatar before generating or accepting invites')
}

/** Returns the class hint for a link, or undefined unless the chat's genesis confirms its class. */
async function classHintOf(
  { membership }: ChatContext,
  { id: chatId, inviteMode }: ChatRow,
): Promise<ChatClassDeclaration | undefined> {
  try {
    const facts = await membership.getGenesisFacts(chatId)
    if (!facts?.classKnown) return undefined
    const { chatForm: type, encryptionMode } = facts
    return pinnedChatClass({ type, encryptionMode, inviteMode })
  } catch (error) {
    console.warn('[InvSvc] The link goes without the class of its chat:', error)
    return undefined
  }
}

// ── Parsing invites ──

async function unsealPayload(sealed: string, password: string | undefined): Promise<InviteData> {
  if (!password) throw new Error('Password required')
  const payload = await openedPayload(sealed, password)
  if (!isRecord(payload)) throw new Error('Invalid password')
  if (!isNonEmptyString(payload.chatId))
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

function requireUsable(invite: InviteData): void {
  const { expiresAt, encryptionMode, chatType, inviteToken } = invite
  const carriesKeys = inviteCarriesChatKeys(invite)
  if (expiresAt && expiresAt.getTime() < Date.now()) throw new ExpiredInviteError()
  if (!carriesKeys && (encryptionMode === 'basic' || encryptionMode === 'enhanced'))
    throw new Error('Invalid invite: no encryption key. All chats must be encrypted.')
  if (carriesKeys && !inviteToken && chatType !== 'channel')
    throw new Error('Invalid invite: no seat token (it). Возможно, ссылка обрезана при копировании')
}
