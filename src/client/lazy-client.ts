import type { ContractClient, StopWatch } from './contract/types'

/**
 * Wraps a client that is loaded lazily. Commands wait until it has loaded, and watches start then.
 * If such a deferred watch throws, the error is logged and the watch never delivers a value.
 */
export function lazyClient(
  load: () => Promise<ContractClient>,
  abilities: Omit<ContractClient, 'contract' | 'command' | 'watch'>,
): ContractClient {
  let client: ContractClient | undefined
  let loading: Promise<ContractClient> | undefined
  const loaded = () =>
    (loading ??= load().then(
      (arrived) => (client = arrived),
      (error: unknown) => {
        loading = undefined
        throw error
      },
    ))

  return {
    contract: 'kiv-client/1',
    ...abilities,

    async command(...asked) {
      try {
        return await (client ?? (await loaded())).command(...asked)
      } catch (error) {
        console.error('[Client] Messaging did not load:', error)
        return { ok: false, code: 'internal', message: String(error) }
      }
    },

    watch(...asked) {
      if (client) return client.watch(...asked)
      let isLive = true
      let stop: StopWatch | undefined
      loaded()
        .then((arrived) => {
          if (isLive) stop = arrived.watch(...asked)
        })
        .catch((error: unknown) => console.error(`[Client] View ${asked[0]} is not there:`, error))
      return () => {
        isLive = false
        stop?.()
      }
    },
  }
}
