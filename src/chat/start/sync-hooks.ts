import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'

/** The state of a chat's history sync, used to drop replies that we did not ask for. */
export interface SyncSession {
  tag: string | undefined
  hasOpenRequest: boolean
  busyReceiving: boolean
}

/** How the rest of the chat service reaches history sync once it has started. */
export interface SyncHooks {
  sessionOf(chatId: string): SyncSession
  initiateSync(chatId: string): Promise<void>
  /** Restarts the chat's sync. */
  requestSync(chatId: string): Promise<void>
  notifyMembershipChanged(chatId: string): void
  /** For a history request, `keyId` names the chat key under which it came. */
  handleSyncEnvelope(chatId: string, event: ProtocolEvent, keyId?: string): Promise<void>
  /** Called for every sync response that is meant for another session. */
  noteOthersResponse(transport: TransportEnvelope): void
  noteUnreadable(chatId: string): void
  /** Drops the sync state of a chat whose data is being erased. */
  cleanupChat(chatId: string): void
}
