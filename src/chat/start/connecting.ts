import type { ChatContext } from '../context'
import type { RotationState } from '../membership/debt'
import { notBuilt } from '../not-built'

/** Makes an identity the current one and starts its services. */
export const ensureReady: (context: ChatContext, avatarId: string) => Promise<void> = notBuilt

export const ensureServicesReady: (context: ChatContext) => Promise<void> = notBuilt

export const connect: (
  context: ChatContext,
  avatarId: string,
  chatId: string,
  userName: string,
) => Promise<void> = notBuilt

/** Sends what waited for a pool, and goes on with the downloads of its chats. */
export const catchUpPool: (
  context: ChatContext,
  poolId: string,
  chatIds: readonly string[],
) => void = notBuilt

export const settleKeyRotationLater: (context: ChatContext, chatId: string) => void = notBuilt

export const settleAllKeyRotations: (context: ChatContext) => Promise<Map<string, RotationState>> =
  notBuilt
