import type { ContractClient, StopWatch } from './contract/types'

/**
 * Stands in for a client whose code is still on its way: commands wait for it, and watches begin
 * with it. A watch that the client refuses stays silent.
 */
export function lateClient(
  load: () => Promise<ContractClient>,
  abilities: Pick<ContractClient, 'supports' | 'supportsViewOption' | 'supportsOption'>,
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
