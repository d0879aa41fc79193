/*
 * Joins a transport, a session and a mirror client into one connection to the local node. Contract
 * calls go through the mirror client to the session, while vault commands and views reach the same
 * session directly. A timer probes the link as long as the page is visible, and release stops that
 * timer before it closes the transport.
 */
import type { NodeClient, StopWatch } from '../contract/types'
import type { NodeVault } from './current-node'
import { type NodeEndpoint, type NodeTransport, nodeTransport } from './link/transport'
import { MirrorClient } from './mirror/mirror-client'
import { facadeKeyStore } from './session/client-keys'
import { deviceKeyAccess, facadeClientName, serviceIsIn, vouchForService } from './session/device'
import { NodeSession } from './session/node-session'
import { type NodeGate, nodeGate } from './session/gate'

/**
 * A tick comes every 25 s and an answer may take 5 s, so a check that keeps to its limit is over
 * before the next tick.
 */
const LINK_CHECK_INTERVAL_MS = 25_000
const LINK_CHECK_ANSWER_MS = 5000

interface ConnectedNode {
  client: NodeClient
  vault: NodeVault
  gate: NodeGate
  /** Closes the connection for good. */
  release: () => void
}

/** Builds the page's client for the local node. It connects in the background. */
export function connectToNode(findEndpoint: () => Promise<NodeEndpoint>): ConnectedNode {
  const transport = nodeTransport(findEndpoint)
  const session = createNodeSession(transport)
  const client = new MirrorClient(session)
  const stopCheck = startLinkCheck(client, document)
  return {
    client,
    gate: nodeGate,
    vault: {
      command: (name, params) => session.vault(name, params),
      observe: (view, onState) => session.observe(view, onState),
    },
    release() {
      stopCheck()
      transport.close()
    },
  }
}

const createNodeSession = (inner: NodeTransport): NodeSession =>
  new NodeSession({
    inner,
    keys: facadeKeyStore,
    gate: nodeGate,
    device: deviceKeyAccess(),
    clientName: facadeClientName(),
    vouchForService,
    serviceIsIn,
    onRefused: (text) => console.warn('[nodeFacade] узел:', text),
  })

/** Asks the node for a sign of life while the page is visible. A silent node is dropped. */
export function startLinkCheck(
  client: Pick<NodeClient, 'checkLink'>,
  page: Pick<Document, 'visibilityState' | 'addEventListener' | 'removeEventListener'>,
): StopWatch {
  // The timer and the visibility event can overlap, and this flag keeps a second probe from
  // starting beside the first.
  let isChecking = false
  async function check(): Promise<void> {
    if (isChecking || page.visibilityState !== 'visible') return
    isChecking = true
    try {
      await client.checkLink(LINK_CHECK_ANSWER_MS)
    } catch (error) {
      console.warn('[Связь] проверка связи с узлом не удалась:', error)
    }
    isChecking = false
  }
  const onTime = (): void => void check()
  const timer = setInterval(onTime, LINK_CHECK_INTERVAL_MS)
  // A return to the page triggers a check at once instead of after up to 25 s. Hiding the page
  // fires the event too, but check then returns early.
  page.addEventListener('visibilitychange', onTime)
  return () => {
    clearInterval(timer)
    page.removeEventListener('visibilitychange', onTime)
  }
}
