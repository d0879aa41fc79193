import type { EventContent } from '../../protocol/envelope'
import type { ProtocolEvent, TransportEnvelope } from '../../protocol/types'
import type { ChatContext } from '../context'
import { notBuilt } from '../not-built'
import type { MembershipVerdict } from './context'
import type { KeyRotationFacts } from './debt'

/** Takes a new chat key over. `ts` is microseconds. */
export const applyChatKeyRotation: (
  context: ChatContext,
  chatId: string,
  metadata: ProtocolEvent,
  content: EventContent | null,
  ts: number,
) => Promise<MembershipVerdict> = notBuilt

/** Keeps an envelope that no known key opens, and asks the members for it. */
export const holdUntilEpochKey: (
  context: ChatContext,
  transport: TransportEnvelope,
) => Promise<void> = notBuilt

/** Unwinds older keys from the logged changes, and says how many came of it. */
export const restoreKeyEpochs: (context: ChatContext, chatId: string) => Promise<number> = notBuilt

export const rotationRight: (
  context: ChatContext,
  chatId: string,
  did: string,
) => Promise<{ allowed: boolean }> = notBuilt

/** What the settling of a key debt needs to know. */
export const rotationFacts: (context: ChatContext, chatId: string) => Promise<KeyRotationFacts> =
  notBuilt
