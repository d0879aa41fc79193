import { asNonEmptyString, isNonEmptyString, omitNullish } from '@/base/values'
import { withoutHiddenControls } from '@/base/without-hidden-controls'
import { normalizeChatType } from '@/protocol/codes'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import { encodePayload } from '@/protocol/events/envelope'
import { formatClassHint, parseClassHint, pinnedChatClass } from '@/protocol/events/genesis'
import { parseInviteToken } from '@/protocol/contact/invites'
import type { ChatClassDeclaration, ChatType, EncryptionMode } from '@/protocol/types'
import { type InviteBootstrap, parseBootstrap, readBootstrap } from './bootstrap'
import { linkOrigin } from './link-origin'

/**
 * An exported chat key, as a JSON string or already parsed. "none" means that the chat is
 * unencrypted.
 */
export type InviteKey = string | object

/** Details of the chat's pool, included in a link for recipients who don't have the pool yet. */
export interface PoolHints {
  serverUrl?: string
  poolName?: string
  poolIcon?: string
  poolColor?: string
}

/** Everything a user needs to join a chat. */
export interface InviteData {
  chatId: string
  chatName: string
  chatKey?: InviteKey
  metaKey?: InviteKey
  /** The inviter's DID. */
  createdBy: string
  createdAt: Date
  expiresAt?: Date
  /** Whether the invite is encrypted with a password. */
  password?: boolean
  /** The password-encrypted invite. Present only on invites issued by this device. */
  encrypted?: string
  /** The only DID that can open the invite. Its chat key is encrypted to that DID's cold key. */
  personalFor?: string
  poolSlug?: string
  poolKey?: string
  poolHints?: PoolHints
  chatType?: ChatType
  encryptionMode?: EncryptionMode
  /** The order key of the time when the invite was issued. */
  invitedAtKey?: number
  /** A token signed by the inviter that allows its bearer to join. */
  inviteToken?: string
  inviterHotPublicKey?: string
  bootstrap?: InviteBootstrap
  classHint?: ChatClassDeclaration
}

export const PASSWORD_LINK_PATH_ID = 'locked'

export const UNNAMED_CHAT = 'Unnamed Chat'
export const LONGEST_CHAT_ID = 256
const LONGEST_NAME = 256
/** An emoji, or the address of a picture. */
const POOL_ICON =
  /^(?:https:\/\/.*|[\p{Emoji_Presentation}\p{Extended_Pictographic}][\p{Emoji}\p{M}\u200D]{0,7})$/iu

export const inviteCarriesChatKeys = ({
  chatKey,
  metaKey,
}: Pick<InviteData, 'chatKey' | 'metaKey'>): boolean => isKey(chatKey) || isKey(metaKey)

const isKey = (key: InviteKey | undefined): boolean => Boolean(key) && key !== 'none'

// ── Building links ──

interface LinkOptions {
  /** Whether the link includes the chat's first events, which make it much longer. */
  withBootstrap?: boolean
}

export function buildUrl(
  kind: 'invite' | 'join',
  invite: InviteData,
  code: string,
  options?: LinkOptions,
): string {
  const pathId = sealedTextOf(invite) ? PASSWORD_LINK_PATH_ID : invite.chatId
  return `${linkOrigin()}/${kind}/${pathId}?${encodeInviteParams(invite, code, options)}`
}

const sealedTextOf = ({ password, encrypted }: InviteData) => (password ? encrypted : undefined)

export function encodeInviteParams(
  invite: InviteData,
  code: string,
  { withBootstrap = false }: LinkOptions = {},
): string {
  const sealed = sealedTextOf(invite)
  if (sealed) return encoded({ enc: sealed })

  const { chatType, encryptionMode, invitedAtKey, classHint, poolHints = {} } = invite
  const { personalFor, bootstrap } = invite
  const chatKey = serializeInviteKey(invite.chatKey)
  return encoded({
    code,
    ...(personalFor ? { pkey: chatKey, pf: chatKey && personalFor } : { key: chatKey }),
    metaKey: serializeInviteKey(invite.metaKey),
    name: invite.chatName,
    by: invite.createdBy,
    exp: invite.expiresAt?.toISOString(),
    ik: invitedAtKey && String(invitedAtKey),
    pool: invite.poolSlug,
    poolKey: invite.poolKey,
    server: poolHints.serverUrl,
    poolName: poolHints.poolName,
    poolIcon: poolHints.poolIcon,
    poolColor: poolHints.poolColor,
    chatType: chatType !== 'group' && chatType,
    encMode: encryptionMode !== 'basic' && encryptionMode,
    it: invite.inviteToken,
    ipk: invite.inviterHotPublicKey,
    bs: withBootstrap && bootstrap && encodePayload(bootstrap),
    cl: classHint && formatClassHint(classHint),
  })
}

export const serializeInviteKey = (key: InviteKey | undefined): string | undefined =>
  typeof key === 'object' ? JSON.stringify(key) : key

/**
 * Builds a query string without the empty values. Spaces become %20, because some parsers don't
 * decode "+".
 */
function encoded(values: Record<string, unknown>): string {
  const query = Object.entries(values).filter((entry): entry is [string, string] =>
    isNonEmptyString(entry[1]),
  )
  return new URLSearchParams(query).toString().replaceAll('+', '%20')
}

/**
 * Returns the part of an invite that is encrypted with the password. `readInvite` parses it after
 * decryption.
 */
export function sealedPayload(invite: InviteData): Partial<InviteData> {
  const { password: _, encrypted: __, bootstrap: ___, ...payload } = invite
  return payload
}

// ── Parsing links (untrusted input) ──

/**
 * The content of a link: a plain invite, a password-encrypted one, or the short code of one stored
 * on this device.
 */
export type LinkContent = { invite: InviteData } | { sealed: string } | { code: string }

export function readLink(link: string): LinkContent {
  const { pathname, search, searchParams } = addressOf(link)
  const chatId = pathIdOf(pathname)
  const sealed = extractRawParam(search, 'enc')
  if (sealed) return { sealed }
  if (searchParams.get('key') || searchParams.get('pkey'))
    return { invite: parseInviteParams(chatId, searchParams, search) }
  const code = searchParams.get('code')
  if (code) return { code }
  throw new Error('Invalid invite: no key or code provided')
}

/** Parses a link as a URL, assuming https if the user pasted it without a scheme. */
function addressOf(link: string): URL {
  if (!link) throw new Error('Invalid invite link: URL is required')
  for (const address of [link, `https://${link}`]) {
    try {
      return new URL(address)
    } catch {
      if (/^https?:\/\//.test(link)) break
    }
  }
  throw new Error('Invalid invite link: Invalid URL format')
}

function pathIdOf(path: string): string {
  const written = /\/(?:invite|join)\/(.+)/.exec(path)?.[1]
  const pathId = written && decoded(written)
  if (!pathId || pathId.length > LONGEST_CHAT_ID) throw new Error('Invalid invite link')
  return pathId
}

function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

/** Reads a query parameter without turning "+" into a space, for unescaped base64 values. */
function extractRawParam(search: string, name: string): string | undefined {
  const value = new RegExp(`[?&]${name}=([^&]*)`).exec(search)?.[1]
  return value && (decoded(value) ?? value)
}

function parseInviteParams(chatId: string, query: URLSearchParams, search: string): InviteData {
  return readInvite({
    chatId,
    chatName: query.get('name'),
    chatKey: keyFrom(query.get('key')) || extractRawParam(search, 'pkey'),
    personalFor: query.get('pf'),
    metaKey: keyFrom(query.get('metaKey')),
    createdBy: query.get('by'),
    expiresAt: query.get('exp'),
    invitedAtKey: Number(query.get('ik')),
    poolSlug: query.get('pool'),
    poolKey: extractRawParam(search, 'poolKey'),
    poolHints: {
      serverUrl: query.get('server'),
      poolName: query.get('poolName'),
      poolIcon: query.get('poolIcon'),
      poolColor: query.get('poolColor'),
    },
    chatType: query.get('chatType'),
    encryptionMode: query.get('encMode'),
    inviteToken: query.get('it'),
    inviterHotPublicKey: query.get('ipk'),
    bootstrap: parseBootstrap(extractRawParam(search, 'bs')),
    classHint: parseClassHint(query.get('cl') ?? ''),
  })
}

/** Parses a key parameter. It is URL-decoded again because some clients encode it twice. */
function keyFrom(text: string | null): unknown {
  if (!text || text === 'none') return text
  try {
    return safeJsonParse(decodeURIComponent(text))
  } catch {
    // Don't log the error: its message would quote the key.
    console.warn('[InvSvc] A key in the link is no JSON')
    return text
  }
}

/**
 * Validates an untrusted invite, whether from a plain or a decrypted link. Unknown fields are
 * dropped.
 */
export function readInvite(source: Record<string, unknown>): InviteData {
  const text = (name: keyof InviteData) => asNonEmptyString(source[name])
  return {
    chatId: text('chatId') ?? '',
    chatName:
      withoutHiddenControls((text('chatName') ?? '').slice(0, LONGEST_NAME)) || UNNAMED_CHAT,
    createdBy: text('createdBy') ?? 'Anonymous',
    createdAt: timeFrom(source.createdAt) ?? new Date(),
    ...omitNullish({
      chatKey: isRecord(source.chatKey) ? source.chatKey : text('chatKey'),
      metaKey: isRecord(source.metaKey) ? source.metaKey : text('metaKey'),
      personalFor: text('personalFor'),
      expiresAt: timeFrom(source.expiresAt),
      poolSlug: text('poolSlug'),
      poolKey: text('poolKey'),
      poolHints: hintsFrom(source.poolHints),
      chatType: source.chatType ? normalizeChatType(source.chatType) : undefined,
      // The cast is safe: an unknown mode from a later version is not "none", so it is treated as
      // encrypted.
      encryptionMode: text('encryptionMode') as EncryptionMode | undefined,
      invitedAtKey: isOrderKey(source.invitedAtKey) ? source.invitedAtKey : undefined,
      inviteToken: tokenFrom(source.inviteToken),
      inviterHotPublicKey: text('inviterHotPublicKey'),
      bootstrap: readBootstrap(source.bootstrap),
      classHint: classFrom(source.classHint),
    }),
  }
}

const matching = (value: unknown, form: RegExp): string | undefined =>
  isNonEmptyString(value) && form.test(value) ? value : undefined

const isOrderKey = (value: unknown): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value > 0

function timeFrom(value: unknown): Date | undefined {
  const time = new Date(asNonEmptyString(value) ?? NaN)
  return Number.isNaN(time.getTime()) ? undefined : time
}

/**
 * Returns the token only if it parses. A link truncated while copying often ends in the middle of
 * it.
 */
function tokenFrom(value: unknown): string | undefined {
  const token = asNonEmptyString(value)
  return token && parseInviteToken(token) ? token : undefined
}

function hintsFrom(value: unknown): PoolHints | undefined {
  if (!isRecord(value)) return undefined
  const hints = omitNullish({
    serverUrl: matching(value.serverUrl, /^(wss?|https?):\/\//i),
    poolName: nameFrom(value.poolName),
    poolIcon: matching(value.poolIcon, POOL_ICON),
    poolColor: matching(
      asNonEmptyString(value.poolColor)?.replace(/^#/, ''),
      /^([\da-f]{3}){1,2}$/i,
    ),
  })
  return Object.keys(hints).length ? hints : undefined
}

function nameFrom(value: unknown): string | undefined {
  const name = asNonEmptyString(value)
  return name && name.length <= LONGEST_NAME
    ? asNonEmptyString(withoutHiddenControls(name))
    : undefined
}

const classFrom = (value: unknown): ChatClassDeclaration | undefined =>
  isRecord(value)
    ? pinnedChatClass({
        type: value.form,
        encryptionMode: value.encryption,
        inviteMode: value.invite,
      })
    : undefined
