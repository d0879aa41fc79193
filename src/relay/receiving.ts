import type { ServerFrames } from './frames'
import type { RelayConnection, RouterState } from './state'

/** Who takes which frame. */
export type FrameTakers = {
  [Type in keyof ServerFrames]: (connection: RelayConnection, payload: ServerFrames[Type]) => void
}

export class RelayReceiver {
  constructor(
    private readonly state: RouterState,
    private readonly takers: Omit<FrameTakers, 'evicted' | 'event'>,
  ) {}

  receive(_connection: RelayConnection, _text: string): void {
    throw new Error('not built yet')
  }
  noteTail(_connection: RelayConnection, _bytes: number | undefined): void {
    throw new Error('not built yet')
  }
  forget(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  relayBacklog(): number {
    throw new Error('not built yet')
  }
  relayReceiving(): boolean {
    throw new Error('not built yet')
  }
  wakeWhenQuiet(): void {
    throw new Error('not built yet')
  }
}
