import type { ChatDatabase } from '../../storage/database'
import type { MembershipCache } from './rosters'

/** One stay of a member. Times are microseconds. */
export interface MembershipPeriod {
  did: string
  name: string
  from: number
  /** Not there while the stay lasts. */
  to?: number
  inviterDid?: string
  isCreator: boolean
  leftReason?: 'left' | 'removed'
  removedBy?: string
}

const notBuilt = (): never => {
  throw new Error('[MembershipPeriodsCache] Not built yet')
}

/** Who sat in which chat, and when. */
export class MembershipPeriodsCache {
  constructor(protected readonly rosters: MembershipCache) {}

  getPeriods: (chatId: string, database: ChatDatabase) => Promise<readonly MembershipPeriod[]> =
    notBuilt
  peek: (chatId: string) => readonly MembershipPeriod[] | undefined = notBuilt
  wasMemberAt: (
    chatId: string,
    did: string,
    ts: number,
    database: ChatDatabase,
  ) => Promise<boolean> = notBuilt
  /** @param correctedTs the event's time less its sender's clock offset */
  seatedForEvent: (
    chatId: string,
    did: string,
    ts: number,
    correctedTs: number,
    database: ChatDatabase,
  ) => Promise<boolean> = notBuilt
  invalidate: (chatId: string) => void = notBuilt
}
