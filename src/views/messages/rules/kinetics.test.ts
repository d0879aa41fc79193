/*
 * Simulates key presses and holds in fixed 16 ms frames and checks the speed and distance that
 * result.
 */
import { expect, it } from 'vitest'
import { idleGlide, glideImpulse, type GlideState, kineticStep } from './kinetics'

/** Steps through `ms` milliseconds in frames of 16 ms. */
function run(start: GlideState, ms: number) {
  let [state, distance] = [start, 0]
  for (let time = 0; time < ms; time += 16) {
    const next = kineticStep(state, 16)
    state = next.state
    distance += next.delta
  }
  return { ...state, distance }
}

it('scrolls about 64 px for one key press, and comes to rest within a second', () => {
  // One press adds 64 / 0.18 ≈ 356 px/s. Stopping below 3 px/s forgoes about half a pixel, hence
  // the tolerance.
  const { velocity, distance } = run(glideImpulse(idleGlide, 1), 1000)
  expect(velocity).toBe(0)
  expect(Math.abs(distance - 64)).toBeLessThan(1)
})

it('reaches 1,200 px/s within 320 ms while a key is held, and does not slow a faster glide', () => {
  // Twenty frames add 1200 * 16 / 320 = 60 px/s each.
  expect(run({ velocity: 0, held: -1 }, 320).velocity).toBe(-1200)
  expect(run({ velocity: -2000, held: -1 }, 320).velocity).toBe(-2000)
})

it('brakes twice as hard against the movement, which also ends a hold', () => {
  // About 356, so the braked velocity is roughly -1200 + 711 = -489.
  const push = glideImpulse(idleGlide, 1).velocity
  expect(glideImpulse({ velocity: -1200, held: -1 }, 1)).toEqual({
    velocity: -1200 + 2 * push,
    held: 0,
  })
})
