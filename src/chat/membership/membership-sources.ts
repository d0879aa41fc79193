import { ChatFactsCache } from '@/protocol/trust/chat-facts'
import { PermissionChecker } from '@/protocol/trust/permissions'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { roleLevel, rolesGrantPermission } from '@/protocol/trust/rules'
import { JournalSenderKeyResolver } from '@/protocol/trust/sender-keys'
import type { IntroductionView } from '@/protocol/types'
import { SignatureVerifier } from '@/protocol/trust/verifier'
import type { ChatDatabase } from '@/storage/database'
import type { ChatRow } from '@/storage/schema'
import { hasBroadcastChannel } from '@/storage/db/watch-table'
import { compareByOrderKey, orderKeyOf } from '@/storage/messages/order'
import type { MembershipStorage } from './membership-context'
import { ChatFacts } from './facts'
import type { Seat } from './seats'
import { createMembershipStorage, type EpochKeys } from './membership-storage'

/** The key and permission checks of one database, with the storage and caches behind them. */
export class MembershipSources {
  readonly cache = new ChatFactsCache()
  readonly storage: MembershipStorage
  readonly facts: ChatFacts

  /** Checks permissions against active seats only. */
  readonly permissions: PermissionChecker
  /** Verifies signatures against all seats, so that former members' messages stay valid. */
  readonly verifier: SignatureVerifier

  constructor(db: ChatDatabase, keys?: EpochKeys) {
    const storage = createMembershipStorage(db, keys)
    // Without BroadcastChannel we would miss other tabs' writes, so the cache could go stale.
    this.storage = hasBroadcastChannel() ? this.cache.withClassDeclarationCache(storage) : storage
    this.facts = new ChatFacts(storage, this.cache)

    const findByDid = async (chatId: string, did: string) => {
      const seat = await storage.findIntroductionByDid(chatId, did)
      return seat && viewOf(seat)
    }
    const activeSeats = async (chatId: string) =>
      (await storage.getActiveIntroductions(chatId)).map(viewOf)
    this.permissions = new PermissionChecker({
      getIntroductions: activeSeats,
      findByDid: async (chatId, did) => {
        const seat = await findByDid(chatId, did)
        return seat?.isActive ? seat : undefined
      },
    })
    const everySeat = { getIntroductions: activeSeats, findByDid }
    const provenKeys = (chatId: string, did: string) => this.facts.provenKeys(chatId, did)
    this.verifier = new SignatureVerifier(
      everySeat,
      new JournalSenderKeyResolver(everySeat, provenKeys),
    )
  }
}

function viewOf(seat: Seat): IntroductionView {
  const { avatarDid, avatarId, avatarName, hotPublicKey, hotKeyAt } = seat
  const { coldPublicKeyHash, isActive, roles = [], inviterDid } = seat
  return {
    avatarDid,
    avatarId,
    hotPublicKey,
    isActive,
    roles,
    ...(avatarName && { avatarName }),
    ...(hotKeyAt && { hotKeyAt }),
    ...(coldPublicKeyHash && { coldPublicKeyHash }),
    ...(inviterDid && { inviterDid }),
  }
}

const sources = new WeakMap<ChatDatabase, MembershipSources>()

/**
 * Returns the database's sources, creating them on first use. Only the first call's `keys` are used
 * (default: the page's).
 */
export function membershipSources(db: ChatDatabase, keys?: EpochKeys): MembershipSources {
  const made = sources.get(db) ?? new MembershipSources(db, keys)
  sources.set(db, made)
  return made
}

export const permissionCheckerFor = (db: ChatDatabase): PermissionChecker =>
  membershipSources(db).permissions
export const getSignatureVerifier = (db: ChatDatabase): SignatureVerifier =>
  membershipSources(db).verifier

/** Returns the DID's seat, whether active or closed. */
export const anySeatOf = (
  { db }: { db: ChatDatabase },
  chatId: string,
  did: string,
): Promise<Seat | undefined> => membershipSources(db).storage.findIntroductionByDid(chatId, did)

/**
 * Whether the DID could delete others' messages at time `at` (µs, on the relays' clock), even if they have left since.
 */
export async function mayDeleteAny(
  db: ChatDatabase,
  { id: chatId }: Pick<ChatRow, 'id'>,
  did: string,
  at: number,
): Promise<boolean> {
  const { storage } = membershipSources(db)
  const seat = await storage.findIntroductionByDid(chatId, did)
  if (!seat) return false
  const isPresent = !seat.rolesAt || at / 1000 >= seat.rolesAt.getTime()
  const roles = isPresent ? seat.roles : await earlierRoles(db, storage, chatId, did, at)
  return rolesGrantPermission(roles, 'msg:delete_any')
}

/**
 * Replays the invites up to `at` to find a member's roles. An invite counts only if its sender
 * outranks the roles it replaces.
 */
async function earlierRoles(
  db: ChatDatabase,
  storage: MembershipStorage,
  chatId: string,
  did: string,
  at: number,
): Promise<string[]> {
  const invites = await db.messagesView
    .where('[chatId+type]')
    .equals([chatId, 'invite'])
    .filter((invite) => invite.technicalData?.avatarDid === did && orderKeyOf(invite) <= at)
    .toArray()
  let roles = [DEFAULT_MEMBER_ROLE]
  for (const { senderAvatarId, technicalData } of invites.sort(compareByOrderKey)) {
    const { inviterDid = senderAvatarId, role = DEFAULT_MEMBER_ROLE } = technicalData ?? {}
    const inviter = await storage.findIntroductionByDid(chatId, inviterDid)
    if (roleLevel(inviter?.roles) > roleLevel(roles)) roles = [role]
  }
  return roles
}
