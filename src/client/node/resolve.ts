import { setCurrentNode } from './current-node'
import { nodeEndpoint } from './node-shell'

let isResolved = false
let release: (() => void) | undefined

/**
 * Looks for a local node that serves this page. In a browser there is none, and nothing more is
 * loaded. A node that has crashed still counts: the page waits until it is back.
 */
export async function resolveNodeFacade(): Promise<void> {
  if (isResolved) return
  isResolved = true
  const endpoint = await nodeEndpoint()
  if (!endpoint.url && 'reason' in endpoint && endpoint.reason === 'no-binary') return
  const { connectToNode } = await import('./connect')
  const node = connectToNode(nodeEndpoint)
  setCurrentNode(node.client, node.vault, node.gate)
  release = node.release
}

/** Closes the connection to the local node for good. */
export function releaseNodeFacade(): void {
  release?.()
  release = undefined
}

/** Lets `resolveNodeFacade` run again. For tests. */
export function resetNodeFacade(): void {
  isResolved = false
  release = undefined
  setCurrentNode(null, null)
}
