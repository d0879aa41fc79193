/*
 * Answers a relay's `pool_auth_required` error by authenticating the pool and sending the chat's
 * subscribe request again. Progress is kept per chat in the connection's `refusals` map, from
 * `repairing` through `resubscribed` to `rejected`. `Subscriptions` shares that map: it removes
 * the entry on a successful reply, an unsubscribe or a lost connection, and requests nothing for a
 * `rejected` chat.
 */
import type { ServerFrames } from './frames'
import type { PoolAuth } from './pool-auth'
import { poolIdForChat } from './routing'
import type {
  PoolAuthFailure,
  RelayConnection,
  RouterState,
  SubscriptionRefusal,
} from './router-state'
import type { Subscriptions } from './subscriptions'

/**
 * Handles subscriptions that a relay refuses for lack of authentication. The pool is authenticated
 * and the chat subscribed once more, at most once per chat and connection.
 */
export class SubscriptionRepair {
  constructor(
    private readonly state: RouterState,
    private readonly auth: Pick<PoolAuth, 'authenticatePools'>,
    private readonly subscriptions: Pick<Subscriptions, 'subscribeChat' | 'handleUnsubscribed'>,
  ) {
    state.frames.on('error', (connection, error) => {
      if (error.code === 'pool_auth_required') void this.#handleRefusal(connection, error)
    })
  }

  rejectedSubscriptions(): { chatId: string; poolId: string; reason: string }[] {
    return [...this.state.connections.values()].flatMap(({ refusals }) =>
      [...refusals]
        .filter(([chatId, { phase }]) => chatId && phase === 'rejected')
        .map(([chatId, { poolId, reason = 'rejected' }]) => ({ chatId, poolId, reason })),
    )
  }

  async #handleRefusal(
    connection: RelayConnection,
    { chatId = '', poolId: named }: ServerFrames['error'],
  ): Promise<void> {
    // Must come first: it takes the chat out of `subscribing`, without which the later
    // `subscribeChat` would skip it as already requested. It also stops the pool's round from
    // waiting for this chat.
    if (chatId) this.subscriptions.handleUnsubscribed(connection, chatId)
    const poolId = named || poolIdForChat(this.state, chatId)
    // Never send a relay the proof of a pool that it does not serve.
    if (!poolId || !connection.poolIds.includes(poolId)) {
      console.warn('[PoolRouter] Refused subscription without a pool:', chatId)
      return
    }
    const { refusals } = connection
    const earlier = refusals.get(chatId)
    // A refusal that arrives during `repairing` is ignored because authentication is still
    // running. One that follows `resubscribed` is final.
    if (earlier?.phase === 'resubscribed')
      this.#reject(earlier, connection, chatId, 'subscription-refused')
    if (earlier) return

    const refusal: SubscriptionRefusal = { phase: 'repairing', poolId }
    refusals.set(chatId, refusal)
    const served = await this.auth
      .authenticatePools(connection.serverId, [poolId])
      .catch(() => null)
    // During the wait, an unsubscribe or a closed socket may have removed this entry, or a newer
    // refusal replaced it. Comparing the object itself detects both.
    if (refusals.get(chatId) !== refusal) return
    if (!served?.includes(poolId)) {
      // `null` means that authentication threw; a list without the pool means that it finished but
      // the pool was not accepted.
      const reason = served ? 'subscription-refused' : 'auth-failed'
      return this.#reject(refusal, connection, chatId, reason)
    }
    if (!chatId) return void refusals.delete(chatId)
    // Set before sending, so that the next refusal counts as the second one.
    refusal.phase = 'resubscribed'
    console.log('[PoolRouter] Pool proved again, subscribing', chatId)
    this.subscriptions.subscribeChat(connection, chatId)
  }

  #reject(
    refusal: SubscriptionRefusal,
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
    this.state.listeners.poolAuthFailed.emit(refusal.poolId, reason)
  }
}
