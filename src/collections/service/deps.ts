import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import type { RoleLookup } from '../rules/fold'

/** Who had which role in a chat, as far as this device knows. */
export interface ChatRoles {
  levelAt: RoleLookup
  /** Whether we know of any period in which the DID was a member. */
  knows(did: string): boolean
  /** Changes whenever `levelAt` may answer differently. */
  fingerprint: string
}

export interface CollectionServiceDeps {
  db: ChatDatabase
  roleAt: (chatId: string) => Promise<ChatRoles>
  /** Returns strictly increasing microseconds. */
  now: () => number
  /** Returns how far our clock is ahead of the relays' at `ts`, in microseconds. */
  clockOffset(ts: number, chatId: string): number | undefined
  /** Returns the DID that writes into the owner's collections in this chat, or an empty string. */
  ownDid(chatId: string, owner?: string): Promise<string>
  /** Whether the chat's form lets the event's sender publish, as the receivers will ask. */
  mayPublish(chatId: string, event: ProtocolEvent): Promise<boolean>
  newId(): string
  seal(event: ProtocolEvent, chatId: string, id: string, ts: number): Promise<TransportEnvelope>
  /** Sends without an acknowledgement. What is lost reaches the members through state sync. */
  send(transport: TransportEnvelope): void
  /** Logs and queues our declaration of this time (µs), and passes it to `receiveDeclaration`. */
  publishDeclaration(event: ProtocolEvent, chatId: string, ts: number): Promise<void>
  /** Marks logged declarations as applied. */
  declarationsApplied: (ids: string[]) => Promise<void>
  /** Starts a new state exchange with the chat's members. */
  announceAgain(chatId: string): void
}

/** Identifies one collection. */
export interface CollectionPlace {
  chatId: string
  owner: string
  name: string
}
