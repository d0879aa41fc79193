import { isNonEmptyString } from '@/base/values'
import { buildGenesisEnvelope } from './builders'
import type { ChatFeatures, GenesisOptions } from './builders'
import { GENESIS_BINDING_VERSION, isValidChatType } from '../codes'
import { proveDidOwnership, verifyDidOwnership } from '../crypto/did'
import { base58Encode, base64ToUint8Array, getCrypto, isRecord } from '../encoding'
import { isEncryptionMode, isInviteMode, parseGenesisClass, securityClass } from '../trust/rules'
import type { SecurityClass } from '../trust/rules'
import { envelopeSigner, isSignedWithAny } from '../crypto/signatures'
import type { EnvelopeSigner } from '../crypto/signatures'
import type {
  ChatClassDeclaration,
  ChatType,
  EncryptionMode,
  InviteMode,
  KeyProof,
  ProtocolEvent,
} from '../types'

export interface GenesisParameters extends GenesisOptions {
  creatorDid: string
  chatName: string
  chatType: ChatType
  /** Slug of the pool that the chat belongs to. */
  poolSlug?: string | undefined
  /** The human-readable part of the chat id. Defaults to a slug of the name. */
  chatSlug?: string | undefined
}

export interface CreatedGenesis {
  genesis: ProtocolEvent
  chatId: string
  cryptoSuffix: string
}

export interface GenesisCheck {
  valid: boolean
  error?: string
  creatorDid?: string
  declaration?: ChatClassDeclaration
  /**
   * Set if the chat class is incomplete, naming what is missing. A later declaration may complete
   * it.
   */
  classPending?: string
  /**
   * Set if the genesis carries no key. Its signature must then be checked with
   * `confirmGenesisCreator`.
   */
  creatorUnconfirmed?: true
}

export interface ChatIdParts {
  pool: string
  slug: string
  cryptoSuffix: string
}

const SUFFIX_LENGTH = 12
const SUFFIX = /^[1-9A-HJ-NP-Za-km-z]{12}$/

/**
 * Creates and verifies genesis events. A chat's id is derived from the genesis signature, so no
 * other genesis can match it.
 */
export class GenesisBuilder {
  constructor(readonly signer: EnvelopeSigner = envelopeSigner) {}

  /** @param sign the creator's hot private key, or a function that returns the signature */
  async create(
    parameters: GenesisParameters,
    sign: string | ((genesis: ProtocolEvent) => Promise<string>),
  ): Promise<CreatedGenesis> {
    const { creatorDid, chatName, chatType, poolSlug, chatSlug } = parameters
    const unsigned = buildGenesisEnvelope(creatorDid, chatName, chatType, parameters)
    const genesis =
      typeof sign === 'string'
        ? await this.signer.sign(unsigned, sign)
        : { ...unsigned, sig: await sign(unsigned) }
    const cryptoSuffix = await this.computeCryptoSuffix(String(genesis.sig))
    const chatId = [poolSlug || 'kiv', chatSlug || slugify(chatName), cryptoSuffix].join(':')
    return { genesis, chatId, cryptoSuffix }
  }

  async verify(genesis: ProtocolEvent, chatId: string): Promise<GenesisCheck> {
    const { sig, S: creatorDid, cn, bv, pk } = genesis
    if (!isNonEmptyString(sig)) return invalid('Genesis has no signature')
    if (!creatorDid) return invalid('Genesis has no sender (creator) DID')
    if (!isNonEmptyString(cn)) return invalid('Genesis has no chat name')

    const refuse = (error: string) => ({ ...invalid(error), creatorDid })
    if (bv !== undefined && bv !== GENESIS_BINDING_VERSION)
      return refuse(`Genesis declares unknown binding version (${JSON.stringify(bv)})`)

    const parts = chatId.split(':')
    if (parts.length < 3) return refuse('Invalid chatId format (expected pool:slug:suffix)')
    const expected = parts.at(-1)
    const suffix = await this.computeCryptoSuffix(sig).catch(() => null)
    if (suffix === null) return refuse('Genesis signature is not decodable base64')
    if (suffix !== expected)
      return refuse(`Crypto suffix mismatch: expected ${expected}, got ${suffix}`)

    const isKeyNamed = isNonEmptyString(pk)
    if (isKeyNamed && !(await this.signer.verify(genesis, pk)).valid)
      return refuse('Genesis signature does not match its pk')

    const declared = parseGenesisClass(genesis)
    if (!declared.ok && !declared.reason.endsWith('_missing'))
      return refuse(`Genesis declares no valid chat class (${declared.reason})`)
    return {
      valid: true,
      creatorDid,
      ...(declared.ok ? { declaration: declared.declaration } : { classPending: declared.reason }),
      ...(!isKeyNamed && { creatorUnconfirmed: true }),
    }
  }

  getCreator = (genesis: ProtocolEvent): string => genesis.S

  getChatMetadata = ({ cn, ca, ct, cat }: ProtocolEvent) => ({
    name: cn,
    avatar: ca,
    type: ct,
    createdAt: cat,
  })

  async computeCryptoSuffix(signature: string): Promise<string> {
    const digest = await getCrypto().subtle.digest('SHA-256', base64ToUint8Array(signature))
    return base58Encode(new Uint8Array(digest)).slice(0, SUFFIX_LENGTH)
  }

  parseChatId = parseChatId
  isGenesisFormat = isGenesisChatId
}

export const genesisBuilder = new GenesisBuilder()

const invalid = (error: string): GenesisCheck => ({ valid: false, error })

export function parseChatId(chatId: string): ChatIdParts | null {
  const [pool, ...rest] = chatId.split(':')
  const cryptoSuffix = rest.pop()
  const slug = rest.join(':')
  return pool && slug && cryptoSuffix ? { pool, slug, cryptoSuffix } : null
}

/**
 * Whether a chat id was derived from a genesis. Mailbox ids can look similar but have no genesis.
 */
export function isGenesisChatId(chatId: string): boolean {
  const parts = chatId.split(':')
  return parts.length >= 3 && SUFFIX.test(parts.at(-1)!) && !chatId.startsWith('__v')
}

export function slugify(chatName: string): string {
  const slug = chatName
    .toLowerCase()
    .trim()
    .replace(/[\s_]+/g, '-')
    .replace(/[^a-z0-9-]/g, '')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
  return slug.slice(0, 50) || 'chat'
}

/** Whether one of the creator's proven keys signed the genesis. */
export const confirmGenesisCreator = (
  genesis: ProtocolEvent,
  hotPublicKeys: readonly string[],
): Promise<boolean> => isSignedWithAny(genesis, hotPublicKeys)

// ── Key proofs: cold key signatures over several hot keys ──

export const KEY_PROOFS_LIMIT = 16

export const proveHotKeys = (
  did: string,
  hotPublicKeys: readonly string[],
  coldPrivateKey: string,
  coldPublicKey: string,
): Promise<KeyProof[]> =>
  Promise.all(
    hotPublicKeys.map(async (pk) => {
      const proof = await proveDidOwnership(did, pk, coldPrivateKey, coldPublicKey)
      return { pk, cps: proof.signature }
    }),
  )

export async function verifyKeyProofs(
  did: string,
  coldPublicKey: string,
  proofs: unknown,
): Promise<boolean> {
  if (!areKeyProofs(proofs)) return false
  for (const { pk, cps } of proofs) {
    if (!(await verifyDidOwnership(did, pk, { coldPublicKey, signature: cps }))) return false
  }
  return true
}

export function areKeyProofs(value: unknown): value is KeyProof[] {
  if (!Array.isArray(value) || !value.length || value.length > KEY_PROOFS_LIMIT) return false
  const keys = new Set(
    value.map((entry: unknown) => isRecord(entry) && isNonEmptyString(entry.cps) && entry.pk),
  )
  return keys.size === value.length && [...keys].every(isNonEmptyString)
}

export interface ProvenKey {
  hotPublicKey: string
  /** The cold key that signed the hot key. */
  coldPublicKey: string
}

/**
 * Returns the sender's hot keys that have a valid proof in a join, chat metadata or key rotation
 * event.
 */
export async function extractProvenKeys(event: ProtocolEvent): Promise<ProvenKey[]> {
  const { S: did, cpk: coldPublicKey, kp } = event
  const [hotPublicKey, signature] = provenKeyOf(event)
  if (
    !isNonEmptyString(hotPublicKey) ||
    !isNonEmptyString(signature) ||
    !isNonEmptyString(coldPublicKey)
  )
    return []
  if (!(await verifyDidOwnership(did, hotPublicKey, { coldPublicKey, signature }))) return []

  const others = areKeyProofs(kp) && (await verifyKeyProofs(did, coldPublicKey, kp)) ? kp : []
  const keys = [hotPublicKey, ...others.map(({ pk }) => pk)]
  return keys.map((key) => ({ hotPublicKey: key, coldPublicKey }))
}

function provenKeyOf({ T, pk, cps, npk, rs }: ProtocolEvent): unknown[] {
  if (T === 'K') return [npk, rs]
  return T === 'J' || T === 'CM' ? [pk, cps] : []
}

// ── Chat feature flags ──

export const CHAT_FEATURE_KEYS = ['readReceipts', 'reactions'] as const

export function featureFieldsForm(features: unknown): 'absent' | 'malformed' | 'declared' {
  if (features === undefined || features === null) return 'absent'
  if (!isRecord(features)) return 'malformed'
  const isSound = CHAT_FEATURE_KEYS.every(
    (key) => features[key] === undefined || typeof features[key] === 'boolean',
  )
  return isSound ? 'declared' : 'malformed'
}

export function featureFlagsFrom(features: unknown): ChatFeatures {
  const isOn = (key: keyof ChatFeatures) => !isRecord(features) || features[key] !== false
  return { readReceipts: isOn('readReceipts'), reactions: isOn('reactions') }
}

// ── Class hints, used until the genesis is known ──

export function parseClassHint(text: string): ChatClassDeclaration | undefined {
  const [form, encryption, invite, ...more] = text.split('.')
  if (more.length || !isValidChatType(form) || !isEncryptionMode(encryption)) return undefined
  return isInviteMode(invite) ? { form, encryption, invite } : undefined
}

export const formatClassHint = ({ form, encryption, invite }: ChatClassDeclaration): string =>
  [form, encryption, invite].join('.')

/**
 * Returns the encryption mode to send with, based on the class hint alone, or undefined if the real
 * declaration is needed.
 */
export function sendModeFromHint(
  hint: Partial<Pick<ChatClassDeclaration, 'encryption'>> | null | undefined,
  holdsChatKeys: boolean,
): EncryptionMode | undefined {
  if (!hint || hint.encryption === 'enhanced') return undefined
  return holdsChatKeys ? 'basic' : hint.encryption
}

export interface AccessState {
  cls: SecurityClass
  invite: InviteMode
}

export const classFromEncryptionMode = securityClass

export const accessStateFrom = ({ encryption, invite }: ChatClassDeclaration): AccessState => ({
  cls: securityClass(encryption),
  invite,
})

/** Returns the chat class stored in a chat row, or undefined if it is incomplete. */
export function pinnedChatClass(chat: {
  type?: unknown
  encryptionMode?: unknown
  inviteMode?: unknown
}): ChatClassDeclaration | undefined {
  const { type: form, encryptionMode: encryption, inviteMode: invite } = chat
  if (!isValidChatType(form) || !isEncryptionMode(encryption)) return undefined
  return isInviteMode(invite) ? { form, encryption, invite } : undefined
}

export function pinnedAccessState(
  chat: Parameters<typeof pinnedChatClass>[0],
): AccessState | undefined {
  const declared = pinnedChatClass(chat)
  return declared && accessStateFrom(declared)
}

/** Whether a chat's history may be served only to members. */
export function requiresMemberGate(state: AccessState | null | undefined): boolean {
  if (!state || state.cls === 'closed') return true
  return state.cls === 'shared-key' && state.invite === 'closed'
}
