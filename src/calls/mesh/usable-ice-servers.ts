/**
 * Leaves out the servers that the browser refuses, such as TURN without a password. A single one of
 * them would keep every connection from being made.
 */
export function usableIceServers(servers: readonly RTCIceServer[]): RTCIceServer[] {
  if (!servers.length) return []
  const judge = new RTCPeerConnection()
  const usable = servers.filter((server) => {
    try {
      judge.setConfiguration({ iceServers: [server] })
      return true
    } catch (error) {
      console.warn('[MeshSession] Call server left out:', server.urls, error)
      return false
    }
  })
  judge.close()
  return usable
}
