import { sleep } from '@/base/sleep'
import { useDeviceClocks } from '../device-clock'
import { findExcused } from './excuses'
import { findFaults } from './expectations'
import { admit, type Operations, send, setAccess } from './operations'
import { Round, type RoundOptions } from './round'
import { fetchFiles } from './shared-data'
import { describeSnapshot, takeSnapshot } from './snapshot'
import { useVirtualTime } from '../virtual-time'

const STEPS = 24
/** The pauses between looks at a healed round. Together they outlast the sync's longest backoff. */
const SETTLING_MS = [15_000, 30_000, 60_000, 300_000, 1_200_000]

/**
 * Plays random operations, ends all faults, and throws unless the clients then agree. Returns the
 * names of those whom a known limit excuses.
 */
export async function playRound(
  seed: string,
  operations: Operations,
  options?: RoundOptions,
): Promise<string[]> {
  useVirtualTime()
  useDeviceClocks()
  const round = await Round.start(seed, options)
  const { dice, founder, players } = round
  const choices = operations.flatMap(([weight, operation]) =>
    Array.from({ length: weight }, () => operation),
  )
  try {
    for (let guests = dice.between(1, players.length - 1); guests > 0; guests--) {
      await round.pause()
      await admit(round, founder)
    }
    for (let step = 0; step < STEPS; step++) {
      await round.pause()
      await dice.pick(choices)!(round, dice.pick(players))
    }
    await heal(round)
    // Guests who were kept out are let in.
    if (!round.isEnhanced) await setAccess(round, founder, 'open')
    await settle(round)
    await sayLastWords(round)
    fetchFiles(round)
    return await settle(round)
  } catch (error) {
    if (error instanceof Error)
      error.message = [`Seed ${seed}`, error.message, ...round.story].join('\n')
    throw error
  }
}

async function heal(round: Round): Promise<void> {
  await Promise.all(round.faults)
  for (const player of round.players) await player.stayOpen()
  // Nothing tells a client that a frame was dropped in silence. It asks when it next connects.
  for (const { device, hasLostFrames } of round.players)
    if (hasLostFrames) round.relay.client(device).cut()
  round.note('all faults have ended')
}

/** Shows that the chat still works for every member, and for no removed one. */
async function sayLastWords(round: Round): Promise<void> {
  for (const player of round.players)
    if (player.hasJoined && !player.left) await send(round, player)
}

async function settle(round: Round): Promise<string[]> {
  let report = ''
  for (const ms of SETTLING_MS) {
    await sleep(ms)
    const snapshots = await Promise.all(round.players.map((player) => takeSnapshot(round, player)))
    const excused = findExcused(snapshots)
    const faults = findFaults(round, snapshots, excused)
    const names = [...excused].map(({ name }) => name)
    if (!faults.length) return names
    report = [...faults, `excused: ${names.join()}`, ...snapshots.map(describeSnapshot)].join('\n')
  }
  throw new Error(report)
}
