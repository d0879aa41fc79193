import type { PlayerDuringCallMode } from '@/calls/player-during-call'

export interface CallBridgePlayer {
  isPlaying(): boolean
  pause(): void
  resume(): void
  canDuck(): boolean
  duck(isDucked: boolean): void
}

/** Pauses the player during a call, or lowers its volume, and undoes that afterwards. */
export class CallPlayerBridge {
  #held: 'none' | 'paused' | 'ducked' = 'none'

  constructor(private readonly player: CallBridgePlayer) {}

  step(isCallBusy: boolean, mode: PlayerDuringCallMode): void {
    if (!isCallBusy) return this.#restore()
    const isPlaying = this.player.isPlaying()
    if (this.#held === 'none' && isPlaying) this.#hold(mode)
    // The user has resumed the player during the call, so the end of the call changes nothing.
    else if (this.#held === 'paused' && isPlaying) this.#held = 'none'
  }

  #hold(mode: PlayerDuringCallMode): void {
    const isDucking = mode === 'duck' && this.player.canDuck()
    this.#held = isDucking ? 'ducked' : 'paused'
    if (isDucking) this.player.duck(true)
    else this.player.pause()
  }

  #restore(): void {
    const held = this.#held
    this.#held = 'none'
    if (held === 'ducked') this.player.duck(false)
    if (held === 'paused') this.player.resume()
  }
}
