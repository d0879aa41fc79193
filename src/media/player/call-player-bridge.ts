import type { PlayerDuringCallMode } from '@/calls/player-during-call'

export interface CallBridgePlayer {
  isPlaying(): boolean
  /** How often the user has started or resumed the player so far. */
  userStarts(): number
  pause(): void
  resume(): void
  canDuck(): boolean
  duck(isDucked: boolean): void
}

/**
 * Pauses the player during a call, or lowers its volume, and undoes that afterwards. It does not
 * pause what the user starts during the call. A recording counts as a call.
 */
export class CallPlayerBridge {
  #held: 'none' | 'paused' | 'ducked' = 'none'
  /** The number of the user's starts when the call began. Undefined without a call. */
  #startsBefore: number | undefined

  constructor(private readonly player: CallBridgePlayer) {}

  step(isCallBusy: boolean, mode: PlayerDuringCallMode): void {
    if (!isCallBusy) return this.#restore()
    this.#startsBefore ??= this.player.userStarts()
    const isPlaying = this.player.isPlaying()
    if (this.#held === 'none' && isPlaying) this.#hold(mode)
    // The user has resumed the player during the call, so the end of the call changes nothing.
    else if (this.#held === 'paused' && isPlaying) this.#held = 'none'
  }

  #hold(mode: PlayerDuringCallMode): void {
    const isDucking = mode === 'duck' && this.player.canDuck()
    if (!isDucking && this.player.userStarts() !== this.#startsBefore) return
    this.#held = isDucking ? 'ducked' : 'paused'
    if (isDucking) this.player.duck(true)
    else this.player.pause()
  }

  #restore(): void {
    const held = this.#held
    this.#held = 'none'
    this.#startsBefore = undefined
    if (held === 'ducked') this.player.duck(false)
    if (held === 'paused') this.player.resume()
  }
}
