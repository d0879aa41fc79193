import { clamp } from '@vueuse/core'

/** -1 scrolls toward older rows, 1 toward newer ones. */
export type Direction = -1 | 1

/** The state of scrolling with the arrow keys. */
export interface GlideState {
  /** In pixels per second. */
  velocity: number
  /** The direction of the key that is held down, or 0 while coasting. */
  held: Direction | 0
}

export const idleGlide: GlideState = { velocity: 0, held: 0 }

/** How far a single key press scrolls, in pixels. */
export const TAP_DISTANCE = 64
const DECAY_MS = 180
const RAMP_MS = 320

// Speeds in pixels per second.
const IMPULSE = TAP_DISTANCE / (DECAY_MS / 1000)
const HELD_SPEED = 1200
const MAX_SPEED = 2400
const REST_SPEED = 3

/** Returns the state after a key press. A press against the movement brakes twice as hard. */
export function glideImpulse({ velocity, held }: GlideState, direction: Direction): GlideState {
  const push = (velocity * direction < 0 ? 2 : 1) * IMPULSE * direction
  return {
    velocity: clamp(velocity + push, -MAX_SPEED, MAX_SPEED),
    held: held === direction ? held : 0,
  }
}

/** Advances the state by `dtMs`. Returns the new state and the distance covered, in pixels. */
export function kineticStep(state: GlideState, dtMs: number): { state: GlideState; delta: number } {
  const ms = Math.max(0, dtMs)
  const velocity = state.held ? rampedUp(state, ms) : decayed(state.velocity, ms)
  return { state: { ...state, velocity }, delta: (((state.velocity + velocity) / 2) * ms) / 1000 }
}

/** Holding a key accelerates to the held speed, but never slows down a faster movement. */
function rampedUp({ velocity, held }: GlideState, ms: number): number {
  const speed = velocity * held
  return held * Math.max(speed, Math.min(speed + (HELD_SPEED * ms) / RAMP_MS, HELD_SPEED))
}

function decayed(velocity: number, ms: number): number {
  const next = velocity * Math.exp(-ms / DECAY_MS)
  return Math.abs(next) < REST_SPEED ? 0 : next
}
