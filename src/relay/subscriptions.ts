import type { RelayConnection, RouterState } from './state'

/** What subscriptions ask of their siblings. */
export interface SubscriptionCalls {
  getPoolIdForChat(chatId: string): string | undefined
  getConnectionForChat(chatId: string): RelayConnection | undefined
  isRejected(connection: RelayConnection, chatId: string): boolean
  clearRefusal(connection: RelayConnection, chatId: string): void
  flush(poolId: string): void
  completeMove(poolId: string, connection: RelayConnection): void
  dropLostSocket(connection: RelayConnection): void
}

export class Subscriptions {
  constructor(
    private readonly state: RouterState,
    private readonly calls: SubscriptionCalls,
  ) {}

  subscribe(_chatId: string): void {
    throw new Error('not built yet')
  }
  unsubscribe(_chatId: string): void {
    throw new Error('not built yet')
  }
  isSubscribed(_chatId: string): boolean {
    throw new Error('not built yet')
  }
  servingForChat(_chatId: string): string[] {
    throw new Error('not built yet')
  }
  pendingForChat(_chatId: string): string[] {
    throw new Error('not built yet')
  }
  readyPoolChats(): { poolId: string; chatIds: string[] }[] {
    throw new Error('not built yet')
  }
  subscribePool(_connection: RelayConnection, _poolId: string): void {
    throw new Error('not built yet')
  }
  subscribeChat(_connection: RelayConnection, _chatId: string): void {
    throw new Error('not built yet')
  }
  takeSubscribed(_connection: RelayConnection, _chatId: string): void {
    throw new Error('not built yet')
  }
  takeUnsubscribed(_connection: RelayConnection, _chatId: string): void {
    throw new Error('not built yet')
  }
  takeRefused(_connection: RelayConnection, _chatId: string): void {
    throw new Error('not built yet')
  }
  restore(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  resume(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  reroute(_poolId: string): void {
    throw new Error('not built yet')
  }
  leavePool(_connection: RelayConnection, _poolId: string): void {
    throw new Error('not built yet')
  }
  lose(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  endReadiness(_poolId: string): void {
    throw new Error('not built yet')
  }
}
