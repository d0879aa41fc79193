import type { RelayTail, ServerFrames } from './frames'
import type { RelayConnection, RouterState } from './state'

export class RelayPings {
  constructor(private readonly state: RouterState) {}

  start(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  stop(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  setPingInterval(_ms: number): void {
    throw new Error('not built yet')
  }
  refreshPresence(): void {
    throw new Error('not built yet')
  }
  /** Presence and clock in an answer to what was sent at `t1`. */
  takeAnswer(_connection: RelayConnection, _tail: RelayTail, _t1: number | undefined): void {
    throw new Error('not built yet')
  }
  takeUpdate(_update: ServerFrames['presence_update']): void {
    throw new Error('not built yet')
  }
}
