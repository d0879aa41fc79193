import {
  createBoundPoolProof,
  createPoolProof,
  normalizeRelayHost,
} from '@/protocol/crypto/pool-proofs'
import {
  createBoundVaultPoolProof,
  createVaultPoolProof,
  isVaultPoolId,
} from '@/protocol/crypto/vault-keys'
import { isOpen, poolSecret, sendFrame } from './connection-helpers'
import type { ServerFrames } from './frames'
import { authorisePool, refusePool, withdrawOffer } from './pool-life'
import {
  PoolsRefusedError,
  type PoolAuthFailure,
  type RelayConnection,
  type RouterState,
} from './router-state'

/** One challenge-and-proof exchange, covering several pools. */
interface Round {
  /** Secrets by pool id. Cleared once the challenge has been answered. */
  secrets: Map<string, string> | undefined
  /** Pools that have no result yet. */
  readonly open: Set<string>
  /** Pools for which the relay sent no challenge, and which it therefore cannot accept. */
  readonly unknown: Set<string>
  accepted: boolean
  settle(outcome: Error | string[]): void
}

/**
 * Proves to relays that this client holds its pools' keys. Runs one round at a time per connection.
 */
export class PoolAuth {
  /**
   * The latest round of each connection. Kept after its timeout, because late replies still count.
   */
  readonly #rounds = new Map<RelayConnection, Round>()
  /** The end of each connection's queue of rounds; the next round is chained onto it. */
  readonly #tails = new WeakMap<RelayConnection, Promise<unknown>>()
  /** Pools we asked to authenticate on the current socket. Results for other pools are ignored. */
  readonly #asked = new WeakMap<RelayConnection, Set<string>>()

  constructor(private readonly state: RouterState) {
    const { frames } = state
    frames.on(
      'pool_challenge',
      (connection, frame) => void this.#handleChallenge(connection, frame),
    )
    frames.on('pool_authorized', (connection, frame) => this.#handleResults(connection, frame))
  }

  /** Authenticates the pools and returns the ids of all pools that the connection then serves. */
  async authenticatePools(serverId: string, poolIds: string[]): Promise<string[]> {
    const connection = this.state.connections.get(serverId)
    if (!connection) throw new Error('Connection not available')
    const before = this.#tails.get(connection) ?? Promise.resolve()
    const round = before.then(() => this.#prove(connection, poolIds))
    this.#tails.set(
      connection,
      round.catch(() => {}),
    )
    return round
  }

  async #handleChallenge(
    connection: RelayConnection,
    { challenges }: ServerFrames['pool_challenge'],
  ): Promise<void> {
    const round = this.#rounds.get(connection)
    const secrets = round?.secrets
    if (!secrets) {
      console.warn('[PoolRouter] Received pool_challenge without pending auth')
      return
    }
    round.secrets = undefined
    const known = [...secrets].filter(([poolId]) => Object.hasOwn(challenges, poolId))
    if (!known.length) return this.#refuseRound(connection, round, 'challenges')
    for (const poolId of secrets.keys())
      if (!Object.hasOwn(challenges, poolId)) round.unknown.add(poolId)

    const socket = connection.ws
    const proofs: Record<string, string> = {}
    const boundProofs: Record<string, string> = {}
    const unproved: string[] = []
    await Promise.all(
      known.map(async ([poolId, secret]) => {
        try {
          const [bare, bound] = await prove(poolId, challenges[poolId]!, secret, connection.url)
          proofs[poolId] = bare
          boundProofs[poolId] = bound
        } catch (error) {
          console.error('[PoolRouter] No proof for pool', poolId, error)
          unproved.push(poolId)
        }
      }),
    )
    // The challenges are valid only on the socket that received them.
    if (connection.ws !== socket) return
    const boundHost = normalizeRelayHost(connection.url)
    if (unproved.length < known.length)
      sendFrame(connection, 'pool_proof', { proofs, boundProofs, boundHost })
    for (const poolId of unproved) this.#refuse(connection, poolId, 'rejected')
    this.#endRound(connection)
  }

  #handleResults(connection: RelayConnection, { results }: ServerFrames['pool_authorized']): void {
    const verdicts = Object.entries(results)
    const round = this.#rounds.get(connection)
    if (!verdicts.length) {
      if (round) this.#refuseRound(connection, round, 'results')
      return
    }
    const asked = this.#asked.get(connection)
    for (const [poolId, accepted] of verdicts) {
      if (!asked?.has(poolId)) continue
      // The pool may have been removed during the round.
      if (!this.state.poolConfigs.has(poolId)) round?.open.delete(poolId)
      else if (accepted) this.#accept(connection, poolId)
      else this.#refuse(connection, poolId, 'rejected')
    }
    this.#endRound(connection)
  }

  /** Called when the socket closes. Fails the current round. */
  forget(connection: RelayConnection): void {
    this.#asked.delete(connection)
    this.#rounds.get(connection)?.settle(new Error('Connection not available'))
    this.#rounds.delete(connection)
  }

  async #prove(connection: RelayConnection, poolIds: string[]): Promise<string[]> {
    if (!isOpen(connection)) throw new Error('Connection not available')
    const secrets = this.#secretsOf(poolIds)
    for (const poolId of poolIds) if (!secrets.has(poolId)) withdrawOffer(connection, poolId)
    if (!secrets.size) return []

    const asked = this.#asked.get(connection) ?? new Set()
    this.#asked.set(connection, asked)
    for (const poolId of secrets.keys()) asked.add(poolId)
    return new Promise((resolve, reject) => {
      const round: Round = {
        secrets,
        open: new Set(secrets.keys()),
        unknown: new Set(),
        accepted: false,
        settle: (outcome) => {
          clearTimeout(limit)
          if (outcome instanceof Error) reject(outcome)
          else resolve(outcome)
        },
      }
      const limit = setTimeout(
        () => this.#handleRoundTimeout(connection, round),
        this.state.config.poolAuthTimeout,
      )
      this.#rounds.set(connection, round)
      sendFrame(connection, 'pool_auth_request', { poolIds: [...secrets.keys()] })
    })
  }

  #secretsOf(poolIds: string[]): Map<string, string> {
    const secrets = new Map<string, string>()
    for (const poolId of poolIds) {
      const pool = this.state.poolConfigs.get(poolId)
      const secret = pool && poolSecret(pool)
      if (secret) secrets.set(poolId, secret)
      else if (!pool) console.warn('[PoolRouter] Pool not registered:', poolId)
      else if (pool.type !== 'vault')
        console.error('[PoolRouter] Pool has no key, its chats will not work:', pool.slug)
    }
    return secrets
  }

  /**
   * Handles a round's timeout. Accepted pools are kept; if there are none, the round fails and the
   * relay is retried.
   */
  #handleRoundTimeout(connection: RelayConnection, round: Round): void {
    if (!round.accepted) return round.settle(new Error('Pool auth timeout'))
    for (const poolId of round.open) this.#refuse(connection, poolId, 'unknown-pool')
    round.settle([...connection.poolIds])
  }

  /** Ends the round once the relay has given a result for every pool it challenged. */
  #endRound(connection: RelayConnection): void {
    const round = this.#rounds.get(connection)
    // The secrets are there until the challenge has been answered.
    if (!round || round.secrets) return
    if ([...round.open].some((poolId) => !round.unknown.has(poolId))) return
    for (const poolId of round.open) this.#refuse(connection, poolId, 'unknown-pool')
    const { poolIds, refusedPoolIds } = connection
    round.settle(
      poolIds.length
        ? [...poolIds]
        : new PoolsRefusedError(`Pool auth failed: all ${refusedPoolIds.length} pool(s) rejected`),
    )
  }

  #refuseRound(connection: RelayConnection, round: Round, missing: string): void {
    for (const poolId of round.open) this.#refuse(connection, poolId, 'unknown-pool')
    round.settle(
      new PoolsRefusedError(`Pool auth failed: server returned no ${missing} (pool key mismatch?)`),
    )
  }

  #accept(connection: RelayConnection, poolId: string): void {
    const round = this.#rounds.get(connection)
    if (round?.open.delete(poolId)) round.accepted = true
    authorisePool(this.state, connection, poolId)
  }

  #refuse(connection: RelayConnection, poolId: string, reason: PoolAuthFailure): void {
    const wasOpen = this.#rounds.get(connection)?.open.delete(poolId)
    if (wasOpen || !connection.refusedPoolIds.includes(poolId))
      refusePool(this.state, connection, poolId, reason)
    else withdrawOffer(connection, poolId)
  }
}

/** Returns two proofs: one over the plain challenge, and one bound to this relay's host. */
const prove = (poolId: string, challenge: string, secret: string, url: string) =>
  isVaultPoolId(poolId)
    ? Promise.all([
        createVaultPoolProof(challenge, secret),
        createBoundVaultPoolProof(challenge, secret, url),
      ])
    : Promise.all([
        createPoolProof(challenge, secret),
        createBoundPoolProof(challenge, secret, url),
      ])
