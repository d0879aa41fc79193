import { omitNullish } from '@/base/values'
import type { ChatContext } from '@/chat/chat-context'
import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import { announceInvitee } from '@/chat/send/invites'
import { getSigningKeys } from '@/chat/send/signing-keys'
import {
  KeySharingNotConfirmedError,
  type KeySharingOptions,
  type KeySharingPurpose,
} from '@/keys/epochs/key-sharing'
import { resolveColdPublicKey } from '@/keys/identity/resolve-cold-public-key'
import { normalizeChatType } from '@/protocol/codes'
import { digestInviteKeys } from '@/protocol/contact/invites'
import { sealPersonalKey } from '@/protocol/contact/personal-keys'
import {
  parseChatId,
  pinnedAccessState,
  pinnedChatClass,
  requiresMemberGate,
} from '@/protocol/events/genesis'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { roleLevel } from '@/protocol/trust/rules'
import type { ChatClassDeclaration } from '@/protocol/types'
import { orderKeyNow, relayTimeNow } from '@/storage/messages/relay-clock'
import type { AvatarRow, ChatRow, PoolConfig } from '@/storage/schema'
import { collectBootstrap } from './bootstrap'
import { generateShortCode, storeInvite } from './codes'
import { buildUrl, type InviteData, type PoolHints, sealedPayload, UNNAMED_CHAT } from './link'
import { encryptWithPassword } from './password-encryption'

export interface InviteOptions {
  /** If set, the whole invite is encrypted with this password. */
  password?: string
  /**
   * The DID of the only user who can open the invite. In a closed chat it needs a seat first; see
   * `issuePersonalInvite`.
   */
  personalFor?: string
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

/** Creates an invite link and stores it under its short code. */
export async function generateInviteLink(
  context: ChatContext,
  chatId: string,
  options: InviteOptions = {},
): Promise<IssuedInvite> {
  const { password, personalFor } = options
  const chat = await findChat(context, chatId)
  if (password && personalFor) throw new Error('Password and personal invite cannot be combined')
  await requireInvitable(context, chat, personalFor)
  const invite = await newInvite(context, chat, options)
  if (password) {
    invite.password = true
    invite.encrypted = await encryptWithPassword(JSON.stringify(sealedPayload(invite)), password)
  }
  const shortCode = generateShortCode()
  await storeInvite(context.db, shortCode, invite)
  return { url: buildUrl('invite', invite, shortCode), shortCode, inviteData: invite }
}

export interface PersonalInviteOptions extends Pick<
  InviteOptions,
  'expiresIn' | 'poolHints' | 'confirmed'
> {
  inviteeName?: string
}

/** Reserves a seat for the invitee, and creates a link that only they can open. */
export async function issuePersonalInvite(
  context: ChatContext,
  chatId: string,
  inviteeDid: string,
  { inviteeName, ...options }: PersonalInviteOptions = {},
): Promise<IssuedInvite> {
  // Everything that can fail or be declined comes before the seat, which members see at once.
  await resolveColdPublicKey(context.db, inviteeDid)
  const chat = await findChat(context, chatId)
  requireKnownClass(chat)
  if (chat.encryptionMode !== 'none') await confirmSharing('invite', chatId, options.confirmed)
  // An invite also sets a member's role, and would make a reader of a channel's co-author.
  const roles = await context.permissions.getParticipantRoles(chatId, inviteeDid)
  if (roleLevel(roles) <= roleLevel([DEFAULT_MEMBER_ROLE]))
    await announceInvitee(context, chatId, { inviteeDid, ...omitNullish({ inviteeName }) })
  const personal = { ...options, personalFor: inviteeDid, confirmed: true }
  return generateInviteLink(context, chatId, personal)
}

/**
 * Creates the link by which a history bot joins. It opens the events' metadata, but not their
 * content.
 */
export async function generateBuddyInviteLink(
  context: ChatContext,
  chatId: string,
  { poolHints, confirmed }: Pick<InviteOptions, 'poolHints' | 'confirmed'> = {},
): Promise<IssuedInvite> {
  const chat = await findChat(context, chatId)
  const { chatKeys } = context.keys
  const key = await chatKeys.getCurrentMetaKey(chatId)
  if (!key) throw new Error('Meta key not found')
  const sharing = await confirmSharing('buddy-link', chatId, confirmed)
  const identity = await inviterIn(context, chatId)
  const hotKeys = await getSigningKeys(context, identity, chatId)
  const invite: InviteData = {
    chatId,
    chatName: chat.name || UNNAMED_CHAT,
    metaKey: await chatKeys.exportChatKey(key, sharing),
    createdBy: identity.did,
    createdAt: new Date(),
    ...(await poolFields(context, chatId, poolHints)),
    inviteToken: await hotKeys.signInviteToken(identity.id, chatId, identity.did),
    ...omitNullish({ bootstrap: await collectBootstrap(context, chatId) }),
  }
  const shortCode = generateShortCode()
  await storeInvite(context.db, shortCode, invite)
  const url = buildUrl('join', invite, shortCode, { withBootstrap: true })
  return { url, shortCode, inviteData: invite }
}

// ── Checks ──

async function findChat({ db }: ChatContext, chatId: string): Promise<ChatRow> {
  const chat = await db.chats.get(chatId)
  if (chat) return chat
  throw new Error('Chat not found')
}

async function requireInvitable(
  { permissions }: ChatContext,
  chat: ChatRow,
  personalFor: string | undefined,
): Promise<void> {
  const { id: chatId, encryptionMode } = chat
  if (!personalFor && encryptionMode === 'enhanced')
    throw new Error('This chat requires a personal invite: pass personalFor (recipient DID)')
  const access = requireKnownClass(chat)
  if (encryptionMode === 'none') return
  if (!personalFor) {
    if (access.invite === 'open') return
    throw new Error('Chat invite mode is closed: use a personal invite or open the chat first')
  }
  if (!requiresMemberGate(access)) return
  if (await permissions.getActiveIntroduction(chatId, personalFor)) return
  throw new Error(
    'Announce the invitee first (announceInvitee) — the invite link alone grants no history',
  )
}

function requireKnownClass(chat: ChatRow) {
  const access = pinnedAccessState(chat)
  if (access) return access
  throw new Error('Chat class is unknown (genesis not parsed yet): cannot issue an invite')
}

/** Asks the user if they have not decided yet. Throws if they decline. */
async function confirmSharing(
  purpose: KeySharingPurpose,
  chatId: string,
  confirmed?: boolean,
): Promise<KeySharingOptions> {
  if (confirmed ?? (await keySharingConfirmed(purpose, chatId))) return { purpose, confirmed: true }
  throw new KeySharingNotConfirmedError(purpose)
}

// ── The invite's content ──

async function newInvite(
  context: ChatContext,
  chat: ChatRow,
  options: InviteOptions,
): Promise<InviteData> {
  const { id: chatId } = chat
  const { personalFor, poolHints, expiresIn = 0 } = options
  // On the relays' clock, by which guests and members judge it. Ours may be hours slow.
  const expiresAt = expiresIn ? new Date(relayTimeNow() + expiresIn * 3_600_000) : undefined
  const [keysAndInviter, chatName, bootstrap, classHint, pool] = await Promise.all([
    signedKeys(context, chat, options, expiresAt),
    nameFor(context, chat, personalFor),
    collectBootstrap(context, chatId),
    classHintOf(context, chat),
    poolFields(context, chatId, poolHints),
  ])
  return {
    ...keysAndInviter,
    chatId,
    chatName,
    createdAt: new Date(),
    password: false,
    chatType: normalizeChatType(chat.type),
    invitedAtKey: orderKeyNow(chatId),
    ...pool,
    ...omitNullish({
      expiresAt,
      personalFor,
      encryptionMode: chat.encryptionMode,
      bootstrap,
      classHint,
    }),
  }
}

/**
 * Returns the name under which the invitee is shown the chat. A direct chat is named after the invitee, who
 * would see only their own name, so the link names the inviter.
 */
async function nameFor(
  context: ChatContext,
  { id, name, targetDid }: ChatRow,
  personalFor: string | undefined,
): Promise<string> {
  const isPeer = personalFor !== undefined && personalFor === targetDid
  return (isPeer ? (await inviterIn(context, id)).name : name) || UNNAMED_CHAT
}

/** Returns the chat's keys and who shares them. Nothing is signed before the user has agreed. */
async function signedKeys(
  context: ChatContext,
  chat: ChatRow,
  options: InviteOptions,
  expiresAt: Date | undefined,
) {
  const { personalFor } = options
  const { metaKey, chatKey } = await keysToShare(context, chat, options)
  const { id, did } = await inviterIn(context, chat.id)
  const hotKeys = await getSigningKeys(context, { id, did }, chat.id)
  const limits = {
    // The token counts from our own clock, which may be past that time. But 0 would mean that it never expires.
    expiresIn: expiresAt && (expiresAt.getTime() - Date.now() || -1),
    recipientDid: personalFor,
    keysDigest: personalFor && digestInviteKeys(metaKey, chatKey),
  }
  const [inviteToken, inviterHotPublicKey, sealedKey] = await Promise.all([
    hotKeys.signInviteToken(id, chat.id, did, limits),
    hotKeys.publicKey(id),
    personalFor && chatKey !== 'none'
      ? resolveColdPublicKey(context.db, personalFor).then((key) => sealPersonalKey(chatKey, key))
      : chatKey,
  ])
  const signed = omitNullish({ inviteToken, inviterHotPublicKey })
  return { metaKey, chatKey: sealedKey, createdBy: did, ...signed }
}

async function keysToShare(
  context: ChatContext,
  { id: chatId, encryptionMode }: ChatRow,
  { purpose = 'invite', confirmed }: InviteOptions,
): Promise<{ metaKey: string; chatKey: string }> {
  if (encryptionMode === 'none') return { chatKey: 'none', metaKey: 'none' }
  const sharing =
    purpose === 'invite' ? await confirmSharing(purpose, chatId, confirmed) : { purpose }
  const { metaKey, contentKey } = await context.keys.chatKeys.exportDualKeys(chatId, sharing)
  return { metaKey, chatKey: contentKey }
}

/** Returns the fields by which a recipient who lacks the chat's pool can add it. */
export async function poolFields(
  { wsAdapter }: ChatContext,
  chatId: string,
  wanted?: PoolHints,
): Promise<Pick<InviteData, 'poolSlug' | 'poolKey' | 'poolHints'>> {
  const router = wsAdapter.getPoolRouter()
  await router.initialize()
  const poolSlug = parseChatId(chatId)?.pool
  const pool = poolSlug === undefined ? undefined : router.getPoolBySlug(poolSlug)
  const poolHints = { ...hintsOf(pool), ...omitEmptyHints(wanted) }
  return { poolHints, ...omitNullish({ poolSlug, poolKey: pool?.poolKey }) }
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

async function inviterIn(context: ChatContext, chatId: string): Promise<AvatarRow> {
  const identity = await context.identities.findSpeaker(chatId)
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
