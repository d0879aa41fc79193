import { MirrorClient } from '@/client/node/mirror/mirror-client'
import type { NodeRecord } from '@/client/node/readers'

/**
 * Returns a client whose local node the caller plays: `receive` hands the client a frame, and `onSend`
 * gets those that it sends.
 */
export function scriptedNode(onSend: (frame: NodeRecord) => void = () => {}) {
  let receive: (frame: NodeRecord) => void = () => {}
  const client = new MirrorClient({
    send: onSend,
    whenSent: async () => {},
    takeBack: () => false,
    drop() {},
    onFrame(listener) {
      receive = listener
      return () => {}
    },
    onOpen: () => () => {},
  })
  return { client, receive }
}
