import type { LocalNode } from '@dev/node/node'
import type { DeviceKey } from '@dev/node/vault/device-key'
import { nodeTransport } from '@/client/node/link/transport'
import { MirrorClient } from '@/client/node/mirror/mirror-client'
import type { ClientIdentity, ClientKeyStore } from '@/client/node/session/client-keys'
import { NodeSession } from '@/client/node/session/node-session'
import { NodeGate } from '@/client/node/session/gate'

export function memoryKeys(): ClientKeyStore {
  let stored: ClientIdentity | undefined
  return {
    load: async () => stored && { ...stored },
    save: async (identity) => void (stored = { ...identity }),
    forget: async () => void (stored = undefined),
  }
}

export interface PageOptions {
  /** Tabs of one page share their keys. */
  keys?: ClientKeyStore
  device?: DeviceKey
  silenceLimitMs?: number
}

/** Connects a page's client to a node. The caller answers the gate's questions, and closes it. */
export function connectPage(
  node: LocalNode,
  { keys = memoryKeys(), device, silenceLimitMs }: PageOptions = {},
) {
  const gate = new NodeGate()
  const log: string[] = []
  const transport = nodeTransport(async () => node.endpoint(), {
    retryMs: 20,
    // Unlike a browser's socket, this one throws an error that nobody handles.
    createSocket: (url) => Object.assign(new WebSocket(url), { onerror: () => {} }),
  })
  const session = new NodeSession({
    inner: transport,
    keys,
    gate,
    silenceLimitMs,
    onRefused: (text) => void log.push(text),
    device: device && {
      publicKey: async () => device.publicKey,
      wrapping: async (epk) => device.wrap(epk),
      legacySeal: async (envelope) => device.openLegacy(String(envelope)),
    },
  })
  return { gate, log, session, client: new MirrorClient(session), close: () => transport.close() }
}
