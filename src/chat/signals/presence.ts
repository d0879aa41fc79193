import type { Presence } from '../../relay/ports'

const notBuilt = (): never => {
  throw new Error('[Presence] Not built yet')
}

/** Who of the watched people is online. */
export class PresenceStore implements Presence {
  readonly version: number = 0
  readonly onlineCount: number = 0
  readonly initialized: boolean = false
  isOnline: (did: string) => boolean = notBuilt
  lastSeenAt: (did: string) => number | undefined = notBuilt
  getMyDid: () => string = notBuilt
  updateWatchList: (
    poolKey: string,
    poolId: string,
    dids: readonly string[],
    ownDid?: string,
  ) => Promise<void> = notBuilt
  /** Hears the DID of a watched person who comes online. */
  onCameOnline: (listener: (did: string) => void) => () => void = notBuilt
  getPingPayload: Presence['getPingPayload'] = notBuilt
  processChunk: Presence['processChunk'] = notBuilt
  applyUpdate: Presence['applyUpdate'] = notBuilt
  markWatchListDirty: Presence['markWatchListDirty'] = notBuilt
  reset: () => void = notBuilt
}
