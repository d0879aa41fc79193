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
import { hasLiveConnection, isOpen, poolSecret, sendFrame } from './carriers'
import type { ServerFrames } from './frames'
import {
  PoolsRefusedError,
  type PoolAuthFailure,
  type RelayConnection,
  type RouterState,
} from './state'

/** What pool proofs ask of their siblings. */
export interface AuthCalls {
  getPoolIdForChat(chatId: string): string | undefined
  /** The pool was accepted: its chats are subscribed there. */
  subscribePool(connection: RelayConnection, poolId: string): void
  subscribeChat(connection: RelayConnection, chatId: string): void
  /** A refusal is an answer too: nobody waits for this subscription any more. */
  takeRefused(connection: RelayConnection, chatId: string): void
  /** The relay serves the pool no longer: another one takes over, or it stops being ready. */
  reroute(poolId: string): void
  /** Tells the senders who wait for the pool. */
  rejectWaiters(poolId: string, reason: PoolAuthFailure): void
}

/** Pools that are proved together. */
interface Round {
  /** What proves each pool; gone once the challenge is answered. */
  secrets: Map<string, string> | undefined
  /** Pools without a verdict. */
  readonly open: Set<string>
  /** Pools that the relay cannot accept, since it gave no challenge for them. */
  readonly unknown: Set<string>
  accepted: boolean
  settle(outcome: Error | string[]): void
}

/** A chat, or a whole pool, that a relay refused to subscribe. */
interface Refusal {
  phase: 'repairing' | 'resubscribed' | 'rejected'
  poolId: string
  reason?: PoolAuthFailure
}

/** Proves to relays that this client holds its pools' keys, one round at a time for each. */
export class PoolAuth {
  /** The newest round of each connection: what the relay answers after its limit still counts. */
  readonly #rounds = new Map<RelayConnection, Round>()
  /** The last round of each connection, over or not. */
  readonly #tails = new WeakMap<RelayConnection, Promise<unknown>>()
  /** Pools that were proved on the present socket; a verdict on any other is ignored. */
  readonly #asked = new WeakMap<RelayConnection, Set<string>>()
  /** By connection and chat id; "" stands for a whole pool. */
  readonly #refusals = new Map<RelayConnection, Map<string, Refusal>>()

  constructor(
    private readonly state: RouterState,
    private readonly calls: AuthCalls,
  ) {}

  /** Answers the pools that are served on that connection afterwards. */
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

  async takeChallenge(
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
    // The challenges were this socket's own.
    if (connection.ws !== socket) return
    const boundHost = normalizeRelayHost(connection.url)
    if (unproved.length < known.length)
      sendFrame(connection, 'pool_proof', { proofs, boundProofs, boundHost })
    for (const poolId of unproved) this.#refuse(connection, poolId, 'rejected')
    this.#endRound(connection)
  }

  takeResults(connection: RelayConnection, { results }: ServerFrames['pool_authorized']): void {
    const verdicts = Object.entries(results)
    const round = this.#rounds.get(connection)
    if (!verdicts.length) {
      if (round) this.#refuseRound(connection, round, 'results')
      return
    }
    const asked = this.#asked.get(connection)
    for (const [poolId, accepted] of verdicts) {
      if (!asked?.has(poolId)) continue
      // It may have been removed meanwhile.
      if (!this.state.poolConfigs.has(poolId)) round?.open.delete(poolId)
      else if (accepted) this.#accept(connection, poolId)
      else this.#refuse(connection, poolId, 'rejected')
    }
    this.#endRound(connection)
  }

  /** An "error" with "pool_auth_required": one repair, then never again on this connection. */
  async takeRefusal(
    connection: RelayConnection,
    { chatId = '', poolId: named }: ServerFrames['error'],
  ): Promise<void> {
    if (chatId) this.calls.takeRefused(connection, chatId)
    const poolId = named || this.calls.getPoolIdForChat(chatId)
    if (!poolId || !this.state.poolConfigs.has(poolId)) {
      console.warn('[PoolRouter] Refused subscription without a pool:', chatId)
      return
    }
    const refusals = this.#refusals.get(connection) ?? new Map<string, Refusal>()
    this.#refusals.set(connection, refusals)
    const earlier = refusals.get(chatId)
    if (earlier?.phase === 'resubscribed')
      this.#reject(earlier, connection, chatId, 'subscription-refused')
    if (earlier) return

    const refusal: Refusal = { phase: 'repairing', poolId }
    refusals.set(chatId, refusal)
    const served = await this.authenticatePools(connection.serverId, [poolId]).catch(() => null)
    if (this.#refusals.get(connection)?.get(chatId) !== refusal) return
    if (!served?.includes(poolId)) {
      const reason = served ? 'subscription-refused' : 'auth-failed'
      return this.#reject(refusal, connection, chatId, reason)
    }
    if (!chatId) return void refusals.delete(chatId)
    refusal.phase = 'resubscribed'
    console.log('[PoolRouter] Pool proved again, subscribing', chatId)
    this.calls.subscribeChat(connection, chatId)
  }

  isRejected(connection: RelayConnection, chatId: string): boolean {
    return this.#refusals.get(connection)?.get(chatId)?.phase === 'rejected'
  }

  rejectedSubscriptions(): { chatId: string; poolId: string; reason: string }[] {
    return [...this.#refusals.values()].flatMap((refusals) =>
      [...refusals]
        .filter(([chatId, { phase }]) => chatId && phase === 'rejected')
        .map(([chatId, { poolId, reason = 'rejected' }]) => ({ chatId, poolId, reason })),
    )
  }

  clearRefusal(connection: RelayConnection, chatId: string): void {
    this.#refusals.get(connection)?.delete(chatId)
  }

  forgetAllRefusals(): void {
    this.#refusals.clear()
  }

  /** The socket is gone: its round fails, and what was refused there may be tried again. */
  forget(connection: RelayConnection): void {
    this.#refusals.delete(connection)
    this.#asked.delete(connection)
    this.#rounds.get(connection)?.settle(new Error('Connection not available'))
    this.#rounds.delete(connection)
  }

  async #prove(connection: RelayConnection, poolIds: string[]): Promise<string[]> {
    if (!isOpen(connection)) throw new Error('Connection not available')
    const secrets = this.#secretsOf(poolIds)
    for (const poolId of poolIds)
      if (!secrets.has(poolId)) connection.pendingPoolAuth.delete(poolId)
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
        () => this.#endLate(connection, round),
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

  /** The limit has come. What was accepted stays; a relay that took nothing is tried anew. */
  #endLate(connection: RelayConnection, round: Round): void {
    if (!round.accepted) return round.settle(new Error('Pool auth timeout'))
    for (const poolId of round.open) this.#refuse(connection, poolId, 'unknown-pool')
    round.settle([...connection.poolIds])
  }

  /** Ends the round when no verdict is missing that the relay could still give. */
  #endRound(connection: RelayConnection): void {
    const round = this.#rounds.get(connection)
    if (!round || round.secrets || [...round.open].some((poolId) => !round.unknown.has(poolId)))
      return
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
    if (!connection.poolIds.includes(poolId)) connection.poolIds.push(poolId)
    connection.refusedPoolIds = connection.refusedPoolIds.filter((id) => id !== poolId)
    connection.pendingPoolAuth.delete(poolId)
    this.state.poolServers.add(poolId, connection.serverId)
    console.log('[PoolRouter] Pool accepted:', poolId, connection.url)
    this.calls.subscribePool(connection, poolId)
  }

  #refuse(connection: RelayConnection, poolId: string, reason: PoolAuthFailure): void {
    const isNews = this.#rounds.get(connection)?.open.delete(poolId)
    connection.pendingPoolAuth.delete(poolId)
    if (!connection.refusedPoolIds.includes(poolId)) connection.refusedPoolIds.push(poolId)
    else if (!isNews) return
    if (connection.poolIds.includes(poolId)) {
      connection.poolIds = connection.poolIds.filter((id) => id !== poolId)
      this.state.poolServers.remove(poolId, connection.serverId)
      this.calls.reroute(poolId)
    }
    console.warn('[PoolRouter] Pool refused:', poolId, reason, connection.url)
    this.#report(poolId, reason)
  }

  #reject(
    refusal: Refusal,
    connection: RelayConnection,
    chatId: string,
    reason: PoolAuthFailure,
  ): void {
    Object.assign(refusal, { phase: 'rejected', reason })
    console.error(
      '[PoolRouter] Proving the pool again did not help, no further attempts:',
      chatId || refusal.poolId,
      connection.url,
    )
    this.#report(refusal.poolId, reason)
  }

  #report(poolId: string, reason: PoolAuthFailure): void {
    if (!hasLiveConnection(this.state, poolId)) this.calls.rejectWaiters(poolId, reason)
    this.state.listeners.poolAuthFailed.emit(poolId, reason)
  }
}

/** The proof of the bare challenge, and the one that holds for this relay only. */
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
