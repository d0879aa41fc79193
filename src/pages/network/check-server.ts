import { translate } from '@/locales'

export const SERVER_CHECK_TIMEOUT_MS = 5000

export interface ServerCheck {
  success: boolean
  message: string
}

/**
 * Checks whether a server accepts a WebSocket connection. Never rejects. Validate the URL first: a
 * browser resolves a bare host name against the page's own address.
 */
export function checkServer(url: string): Promise<ServerCheck> {
  return new Promise<ServerCheck>((resolve) => {
    const socket = new WebSocket(url)
    const timer = setTimeout(() => finish('timeout'), SERVER_CHECK_TIMEOUT_MS)
    socket.onerror = () => finish('failed')
    socket.onopen = () => {
      socket.send(JSON.stringify({ type: 'pool_auth_request', payload: { poolIds: ['test'] } }))
      finish('success')
    }

    function finish(outcome: 'success' | 'failed' | 'timeout'): void {
      clearTimeout(timer)
      socket.onerror = null
      socket.close()
      resolve({ success: outcome === 'success', message: translate(`pool.add.test_${outcome}`) })
    }
  }).catch((error: unknown) => {
    console.warn('[pools] The server was not checked:', error)
    return { success: false, message: translate('pool.add.test_failed') }
  })
}
