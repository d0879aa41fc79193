import { inBatches } from '@/base/in-batches'
import { ChatFactsCache } from '@/protocol/trust/chat-facts'
import { PermissionChecker } from '@/protocol/trust/permissions'
import { JournalSenderKeyResolver } from '@/protocol/trust/sender-keys'
import type { IntroductionView } from '@/protocol/types'
import { SignatureVerifier } from '@/protocol/trust/verifier'
import type { ChatDatabase } from '@/storage/database'
import { hasBroadcastChannel } from '@/storage/db/watch-table'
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

  constructor(db: ChatDatabase, keys: EpochKeys) {
    const storage = createMembershipStorage(db, keys)
    // Without BroadcastChannel we would miss other tabs' writes, so the cache could go stale.
    this.storage = hasBroadcastChannel() ? this.cache.withClassDeclarationCache(storage) : storage
    this.facts = new ChatFacts(storage, this.cache)

    // Thousands are looked up after a start and in a burst, and opening a transaction costs more than
    // the look-up.
    const findSeat = inBatches((wanted: [chatId: string, did: string][]) =>
      db.transaction('r', db.chatIntroductions, () =>
        Promise.all(wanted.map((seat) => storage.findIntroductionByDid(...seat))),
      ),
    )
    const findByDid = async (chatId: string, did: string) => {
      const seat = await findSeat([chatId, did])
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
