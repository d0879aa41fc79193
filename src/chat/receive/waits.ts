import { notBuilt } from '../not-built'
import type { HeldEnvelope, Quarantine } from './quarantine'

export interface SeatWaitDependencies {
  store: Quarantine
  sweepLog(chatId: string): Promise<unknown>
  /** Answers the outcome of verification, or nothing when the whole intake ran again. */
  reroute(held: HeldEnvelope): Promise<string | void>
  beforeRecheck(chatId: string): void
  endWait(id: string, reason: string): Promise<void>
}

/** Tries again what waits in a chat, whenever its membership or keys changed. */
export class SeatWait {
  constructor(protected readonly dependencies: SeatWaitDependencies) {}

  /** Events of the chat's log wait to be applied. */
  noteLogWaiting: (chatId: string) => void = notBuilt
  wake: (chatId: string) => Promise<void> = notBuilt
  /** Once in its life: wakes each chat that holds envelopes. */
  startup: () => Promise<void> = notBuilt
}
