import type { EventContent } from '../../protocol/envelope'
import type { ProtocolEvent, TransportEnvelope } from '../../protocol/types'
import type { ChatDatabase } from '../../storage/database'
import { notBuilt } from '../not-built'

export type HoldReason = 'unknown-sender' | 'unknown-inviter' | 'not-member' | 'epoch-key'

export interface HeldEnvelope {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  content: EventContent | null
  reason: HoldReason
  attempts: number
}

/** Envelopes that cannot be judged yet. */
export class Quarantine {
  constructor(protected readonly db: ChatDatabase) {}

  prime: () => Promise<void> = notBuilt
  hold: (envelope: Omit<HeldEnvelope, 'attempts'>, now?: Date) => Promise<void> = notBuilt
  claimForChat: (chatId: string, now?: Date) => Promise<HeldEnvelope[]> = notBuilt
  release: (id: string) => Promise<void> = notBuilt
  handOverToLog: (id: string) => Promise<void> = notBuilt
  reject: (id: string, reason: string) => Promise<void> = notBuilt
  clearChat: (chatId: string) => Promise<void> = notBuilt
  clear: () => Promise<void> = notBuilt
  size: () => Promise<number> = notBuilt
  has: (id: string) => boolean = notBuilt
  hasChat: (chatId: string) => boolean = notBuilt
  chats: () => string[] = notBuilt
}
