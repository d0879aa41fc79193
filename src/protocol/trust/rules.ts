/*
 * Decides rights from roles and other given facts, and works out a chat's class from its declared
 * fields. The rights functions go through their refusals in a fixed order and then look for the
 * needed permission in the built-in roles; the first failed check supplies the reason, so
 * reordering checks changes the answers. For classes, one parser judges a complete set of fields,
 * and later declarations are merged into the genesis and sent through that same parser, so both
 * routes obey the same combinations.
 */
import { CLASS_FIELDS, hasClassFields, isDeclared, isValidChatType } from '../codes'
import { BUILTIN_ROLES, type Permission } from './roles'
import type {
  ChatClassDeclaration,
  ChatType,
  ClassFields,
  EncryptionMode,
  InviteMode,
} from '../types'

export { hasClassFields }

// Pure authorization rules. Every member applies them to the same events, so all copies of a chat
// agree.

/** The roles of a member's active seat, or null or undefined if they have none. */
export type SeatRoles = readonly string[] | null | undefined

/** Returns the highest level among the built-in roles in the list, or 0 if there are none. */
export const roleLevel = (roles: SeatRoles): number =>
  Math.max(0, ...(roles ?? []).map((code) => BUILTIN_ROLES.get(code)?.level ?? 0))

/**
 * Roles that are not built in grant nothing. Accepts any string as permission, so an unknown code
 * simply gives false.
 */
export const rolesGrantPermission = (roles: SeatRoles, permission: string): boolean =>
  (roles ?? []).some((code) =>
    BUILTIN_ROLES.get(code)?.permissions.some((held) => held === permission),
  )

/**
 * grantedBy is a permission here, not a role.
 */
export type RightDecision =
  | { allowed: true; grantedBy: Permission }
  | { allowed: false; reason: string }

const allow = (grantedBy: Permission): RightDecision => ({ allowed: true, grantedBy })
const refuse = (reason: string): RightDecision => ({ allowed: false, reason })

const decideBy = (roles: SeatRoles, permission: Permission, otherwise: string): RightDecision =>
  rolesGrantPermission(roles, permission) ? allow(permission) : refuse(otherwise)

/**
 * Only null or undefined means that the actor has no seat; an empty role list gets as far as
 * 'no_invite_permission'.
 */
export function resolveInviteRight(actorRoles: SeatRoles): RightDecision {
  if (!actorRoles) return refuse('actor_not_member')
  return decideBy(actorRoles, 'mbr:invite', 'no_invite_permission')
}

export interface RemovalFacts {
  actorDid: string
  actorRoles?: SeatRoles
  targetDid: string
  targetRoles?: SeatRoles
  targetInviterDid?: string | null | undefined
}

/**
 * There are two ways to be allowed: 'mbr:remove_any' against a strictly lower level, or
 * 'mbr:remove_own' against an equal or lower level if the actor invited the target.
 */
export function resolveRemoveRight(facts: RemovalFacts): RightDecision {
  const { actorDid, actorRoles, targetDid, targetRoles, targetInviterDid } = facts
  if (!actorRoles) return refuse('actor_not_member')
  if (!targetRoles) return refuse('target_not_member')
  if (actorDid === targetDid) return refuse('self_removal')
  // The levels alone would not ensure this: a creator could remove another creator they had
  // invited, since 'mbr:remove_own' accepts equal levels.
  if (targetRoles.includes('creator')) return refuse('creator_immutable')

  const any = rolesGrantPermission(actorRoles, 'mbr:remove_any')
  const own = rolesGrantPermission(actorRoles, 'mbr:remove_own')
  if (!any && !own) return refuse('no_remove_permission')

  const actorLevel = roleLevel(actorRoles)
  const targetLevel = roleLevel(targetRoles)
  // Not a final refusal if it fails: an admin (100) facing another admin (100) can still pass the
  // next check as the inviter.
  if (any && targetLevel < actorLevel) return allow('mbr:remove_any')
  if (own && targetLevel <= actorLevel && targetInviterDid === actorDid)
    return allow('mbr:remove_own')
  // A moderator (50) facing a member (10) invited by someone else gets 'not_inviter'. With
  // 'mbr:remove_any' only the level can stand in the way, so the reason is 'target_not_below'.
  return refuse(any || targetLevel > actorLevel ? 'target_not_below' : 'not_inviter')
}

export interface AuthorshipFacts {
  actorDid: string
  actorRoles?: SeatRoles
  authorDid: string
}

/**
 * Authorship comes before the deleted state, so someone else's message gives 'not_author' whether
 * or not it was deleted.
 */
export function resolveEditRight(facts: AuthorshipFacts & { deleted?: boolean }): RightDecision {
  if (!facts.actorRoles) return refuse('actor_not_member')
  if (facts.actorDid !== facts.authorDid) return refuse('not_author')
  if (facts.deleted) return refuse('message_deleted')
  return decideBy(facts.actorRoles, 'msg:edit_own', 'no_edit_permission')
}

export function resolveDeleteRight(facts: AuthorshipFacts): RightDecision {
  if (!facts.actorRoles) return refuse('actor_not_member')
  // Exactly one permission is looked up: holding 'msg:delete_any' does not replace
  // 'msg:delete_own' for the actor's own message.
  const needed = facts.actorDid === facts.authorDid ? 'msg:delete_own' : 'msg:delete_any'
  return decideBy(facts.actorRoles, needed, 'no_delete_permission')
}

/**
 * Facts left out never help the sender: a missing hasActiveSeat counts as false, and missing roles
 * have level 0.
 */
export interface PublishingFacts {
  senderDid?: string | null | undefined
  creatorDid?: string | null | undefined
  targetDid?: string | null | undefined
  hasActiveSeat?: boolean
  seatRoles?: SeatRoles
}

/** Whether the sender may add events to the chat's stored history. */
export function mayPublishDurable(form: string, facts: PublishingFacts): boolean {
  const { senderDid, creatorDid, targetDid, hasActiveSeat = false, seatRoles } = facts
  // Decided by the seat alone, before the sender is looked at; being the creator does not help.
  if (form === 'group') return hasActiveSeat
  // A missing sender would otherwise compare equal to a missing creator or target.
  if (!senderDid) return false
  if (form === 'direct') return senderDid === creatorDid || senderDid === targetDid
  if (form !== 'channel') return false
  // The threshold is taken from the admin role, so it follows that role's level. At 100, a
  // moderator's 50 is not enough.
  return senderDid === creatorDid || (hasActiveSeat && roleLevel(seatRoles) >= roleLevel(['admin']))
}

const ENCRYPTION_MODES: readonly EncryptionMode[] = ['none', 'basic', 'enhanced']
const INVITE_MODES: readonly InviteMode[] = ['open', 'closed']

export const isChatForm = isValidChatType
export const isEncryptionMode = (value: unknown): value is EncryptionMode =>
  ENCRYPTION_MODES.some((mode) => mode === value)
export const isInviteMode = (value: unknown): value is InviteMode =>
  INVITE_MODES.some((mode) => mode === value)

/**
 * The Record type requires an entry for each chat type, so a new one does not compile until its
 * modes are chosen.
 */
const MODES_BY_FORM: Record<ChatType, readonly EncryptionMode[]> = {
  direct: ['enhanced'],
  group: ['basic', 'enhanced'],
  channel: ENCRYPTION_MODES,
}

export const allowedEncryptionModes = (form: ChatType): readonly EncryptionMode[] =>
  MODES_BY_FORM[form]

/** Returns the invite mode that an encryption mode requires, or undefined if either is allowed. */
export function fixedInviteMode(encryption: EncryptionMode): InviteMode | undefined {
  // 'basic' is the only mode that leaves the choice to the chat; 'none' requires 'open' and
  // 'enhanced' requires 'closed'.
  if (encryption === 'basic') return undefined
  return encryption === 'none' ? 'open' : 'closed'
}

export type SecurityClass = 'open' | 'shared-key' | 'closed'

/**
 * Each encryption mode has its own class, so the result does not depend on the invite mode.
 */
export function securityClass(encryption: EncryptionMode): SecurityClass {
  if (encryption === 'none') return 'open'
  return encryption === 'basic' ? 'shared-key' : 'closed'
}

export const seatsExist = (encryption: EncryptionMode): boolean => encryption !== 'none'

export type ChatClassResult =
  | { ok: true; declaration: ChatClassDeclaration }
  | { ok: false; reason: string }

const invalid = (reason: string): ChatClassResult => ({ ok: false, reason })

/**
 * Each field is checked for presence and then for a known value, before the combination is judged.
 * The later checks rely on the types narrowed by the earlier ones.
 */
export function parseGenesisClass({ ct, em, im, td }: ClassFields): ChatClassResult {
  if (!isDeclared(ct)) return invalid('ct_missing')
  if (!isChatForm(ct)) return invalid('ct_unknown')
  if (!isDeclared(em)) return invalid('em_missing')
  if (!isEncryptionMode(em)) return invalid('em_unknown')
  if (!isDeclared(im)) return invalid('im_missing')
  if (!isInviteMode(im)) return invalid('im_unknown')
  if (!allowedEncryptionModes(ct).includes(em)) return invalid('combination_forbidden')
  // If the mode fixes nothing, im is compared with itself and passes. For 'enhanced' the fixed
  // value is 'closed', so 'open' is refused.
  if ((fixedInviteMode(em) ?? im) !== im) return invalid('im_conflicts_class')

  // The target is required for direct chats and refused for others, but it is only checked and not
  // part of the returned declaration.
  const hasTarget = typeof td === 'string' && td !== ''
  if (ct === 'direct' && !hasTarget) return invalid('td_missing')
  if (ct !== 'direct' && hasTarget) return invalid('td_forbidden')
  return { ok: true, declaration: { form: ct, encryption: em, invite: im } }
}

/**
 * Validates a later declaration against a genesis with an incomplete class, and returns the
 * combined class.
 */
export function checkClassDeclaration(
  genesis: ClassFields,
  declaration: ClassFields,
): ChatClassResult {
  if (!hasClassFields(declaration)) return invalid('declaration_empty')
  // Declarations can complete a genesis but never change one that is valid by itself.
  if (parseGenesisClass(genesis).ok) return invalid('class_immutable')
  if (CLASS_FIELDS.some((field) => isDeclared(genesis[field]) && isDeclared(declaration[field])))
    return invalid('class_field_declared')

  // A genesis with ct 'group' and a declaration with em 'basic' and im 'open' merge into a
  // complete class. If im were missing from both, the parser would answer 'im_missing'.
  const merged: ClassFields = {}
  for (const field of CLASS_FIELDS)
    merged[field] = isDeclared(genesis[field]) ? genesis[field] : declaration[field]
  return parseGenesisClass(merged)
}

/**
 * Resolves a chat's class from its genesis and later declarations. Duplicates are allowed;
 * conflicting ones are an error.
 */
export function resolveChatClass(
  genesis: ClassFields,
  declarations: readonly ClassFields[],
): ChatClassResult {
  const [first] = declarations
  // Without declarations the genesis has to be complete by itself.
  if (!first) return parseGenesisClass(genesis)

  // Every declaration is checked, so a single invalid one fails the whole result even if the first
  // was fine.
  for (const declaration of declarations) {
    const checked = checkClassDeclaration(genesis, declaration)
    if (!checked.ok) return checked
    if (declarationKey(declaration) !== declarationKey(first))
      return invalid('declaration_conflict')
  }
  // All declarations have the same key at this point, so the first can stand for the rest.
  return checkClassDeclaration(genesis, first)
}

/**
 * Uses a fixed field order and writes null for undeclared fields, so neither the order of
 * properties nor a null in place of a missing field makes two declarations differ.
 */
const declarationKey = (declaration: ClassFields): string =>
  JSON.stringify(
    CLASS_FIELDS.map((field) => (isDeclared(declaration[field]) ? declaration[field] : null)),
  )
