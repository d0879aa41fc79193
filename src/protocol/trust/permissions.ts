/*
 * Answers whether a participant may do something in a chat, along two paths. Questions about a
 * single permission code use the combined codes of the active seat's roles, cached per chat and
 * participant; editing, deleting and removing read the seats anew and hand the roles to the shared
 * rules. Both paths end in a decision that names the granting roles. After a seat changes, one of
 * the invalidation methods has to be called, or the cached path can repeat the old answer until
 * the entry expires.
 */
import { BUILTIN_ROLES, DEFAULT_MEMBER_ROLE } from './roles'
import {
  resolveDeleteRight,
  resolveEditRight,
  resolveRemoveRight,
  rolesGrantPermission,
} from './rules'
import type { RightDecision } from './rules'
import type { IntroductionView, IntroductionProvider } from '../types'

/**
 * seatKnown separates an actor who lacks a right from one who has no active seat in the chat.
 */
export type PermissionDecision =
  | { allowed: true; grantedBy: string[]; seatKnown: true }
  | { allowed: false; reason: string; seatKnown: boolean }

/**
 * Lifetime of a cache entry in milliseconds; an entry exactly this old is no longer used.
 */
const CACHE_TTL = 60_000

interface KnownPermissions {
  codes: Set<string>
  at: number
}

/** Decides what a member may do in a chat, based on the roles of their active seat. */
export class PermissionChecker {
  /**
   * Chat id → DID → permissions, nested so that a whole chat can be dropped in one step.
   */
  private readonly known = new Map<string, Map<string, KnownPermissions>>()
  /**
   * Incremented on every invalidation, so that the result of a lookup that started earlier is not
   * cached.
   */
  private generation = 0

  /** @param seats source of active seats */
  constructor(private readonly seats: IntroductionProvider) {}

  async hasPermission(chatId: string, did: string, code: string): Promise<PermissionDecision> {
    const permissions = await this.getParticipantPermissions(chatId, did)
    if (!permissions)
      return { allowed: false, reason: 'Participant not found in chat', seatKnown: false }
    if (!permissions.has(code))
      return { allowed: false, reason: `Missing permission: ${code}`, seatKnown: true }
    // The cache holds only the combined codes and not which role gave them, so the roles are read
    // from the provider again.
    const grantedBy = await this.getRolesGrantingPermission(chatId, did, code)
    return { allowed: true, grantedBy, seatKnown: true }
  }

  /**
   * These are arrow functions, so they keep their `this` when passed on as callbacks.
   */
  canSendMessage = (chatId: string, did: string) => this.hasPermission(chatId, did, 'msg:send')
  canSendReaction = (chatId: string, did: string) =>
    this.hasPermission(chatId, did, 'reaction:send')
  canInvite = (chatId: string, did: string) => this.hasPermission(chatId, did, 'mbr:invite')

  async canEditMessage(
    chatId: string,
    actorDid: string,
    authorDid: string,
    message: { deleted?: boolean | undefined },
  ): Promise<PermissionDecision> {
    // Without an active seat the roles are undefined, which the rule answers with
    // 'actor_not_member'.
    const actorRoles = rolesOf(await this.getActiveIntroduction(chatId, actorDid))
    const deleted = Boolean(message.deleted)
    return decision(resolveEditRight({ actorDid, actorRoles, authorDid, deleted }), actorRoles)
  }

  async canDeleteMessage(
    chatId: string,
    actorDid: string,
    authorDid: string,
  ): Promise<PermissionDecision> {
    const actorRoles = rolesOf(await this.getActiveIntroduction(chatId, actorDid))
    return decision(resolveDeleteRight({ actorDid, actorRoles, authorDid }), actorRoles)
  }

  async canRemove(
    chatId: string,
    actorDid: string,
    targetDid: string,
  ): Promise<PermissionDecision> {
    // Promise.all keeps the order of its input, so the actor comes first.
    const [actor, target] = await Promise.all(
      [actorDid, targetDid].map((did) => this.getActiveIntroduction(chatId, did)),
    )
    const actorRoles = rolesOf(actor)
    const right = resolveRemoveRight({
      actorDid,
      actorRoles,
      targetDid,
      targetRoles: rolesOf(target),
      targetInviterDid: target?.inviterDid,
    })
    return decision(right, actorRoles)
  }

  /**
   * Returns null if there is no active seat, and does not cache that answer. The returned set can
   * be the cached one itself, so callers must not modify it.
   */
  async getParticipantPermissions(chatId: string, did: string): Promise<Set<string> | null> {
    const cached = this.getCachedPermissions(chatId, did)
    if (cached) return cached

    // Must be read before the await; read afterwards, it would already include an invalidation
    // that happened during the lookup.
    const { generation } = this
    const roles = rolesOf(await this.getActiveIntroduction(chatId, did))
    if (!roles) return null
    const permissions = new Set(roles.flatMap((role) => this.getRolePermissions(role)))
    if (generation === this.generation) this.cachePermissions(chatId, did, permissions)
    return permissions
  }

  async getParticipantRoles(chatId: string, did: string): Promise<string[]> {
    return rolesOf(await this.getActiveIntroduction(chatId, did)) ?? []
  }

  /**
   * An unknown role logs a warning and yields an empty list, so the participant's other roles
   * still count.
   */
  getRolePermissions(role: string): string[] {
    const known = BUILTIN_ROLES.get(role)
    if (!known) console.warn(`[PermissionChecker] Unknown role: ${role}`)
    return [...(known?.permissions ?? [])]
  }

  async getRolesGrantingPermission(chatId: string, did: string, code: string): Promise<string[]> {
    return rolesGranting(await this.getParticipantRoles(chatId, did), code)
  }

  async getActiveIntroduction(chatId: string, did: string): Promise<IntroductionView | undefined> {
    const seat = await this.seats.findByDid(chatId, did)
    return seat?.isActive ? seat : undefined
  }

  /**
   * An expired entry is reported as a miss but stays in the map until it is overwritten or
   * invalidated.
   */
  getCachedPermissions(chatId: string, did: string): Set<string> | null {
    const known = this.known.get(chatId)?.get(did)
    return known && Date.now() - known.at < CACHE_TTL ? known.codes : null
  }

  cachePermissions(chatId: string, did: string, codes: Set<string>): void {
    const members = this.known.get(chatId) ?? new Map<string, KnownPermissions>()
    this.known.set(chatId, members.set(did, { codes, at: Date.now() }))
  }

  /**
   * The counter is shared by all chats, so pending lookups for other participants are not cached
   * either. That costs them one more read later.
   */
  invalidateParticipant(chatId: string, did: string): void {
    this.generation++
    this.known.get(chatId)?.delete(did)
  }

  invalidateChat(chatId: string): void {
    this.generation++
    this.known.delete(chatId)
  }

  clearCache(): void {
    this.generation++
    this.known.clear()
  }
}

/**
 * Returns a seat's roles, defaulting to "member" if it lists none, or undefined if there is no
 * seat.
 */
function rolesOf(seat: IntroductionView | undefined): string[] | undefined {
  return seat && (seat.roles.length ? seat.roles : [DEFAULT_MEMBER_ROLE])
}

/**
 * Tests each role on its own to find out which ones grant the code: 'mod' and 'member' with
 * 'msg:delete_any' give only 'mod'.
 */
const rolesGranting = (roles: readonly string[], code: string): string[] =>
  roles.filter((role) => rolesGrantPermission([role], code))

/**
 * The rules name the permission that allowed the action; this translates it into the actor's roles
 * that hold it.
 */
function decision(right: RightDecision, actorRoles: string[] | undefined): PermissionDecision {
  if (!right.allowed) return { ...right, seatKnown: Boolean(actorRoles) }
  const grantedBy = rolesGranting(actorRoles ?? [], right.grantedBy)
  return { allowed: true, grantedBy, seatKnown: true }
}
